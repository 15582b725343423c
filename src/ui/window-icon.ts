import type { Channel } from '#shared/channel-identity.ts'

const ink = '#17180e'
const lime = '#f1f93b'

/** Told apart in a panel or a list of windows, as the installed icons are. */
const colours: Record<Channel, { readonly tile: string; readonly letter: string }> = {
  release: { tile: lime, letter: ink },
  alpha: { tile: ink, letter: lime },
  dev: { tile: '#f6f6f6', letter: ink },
}

export function windowIconFor(channel: Channel): string {
  const { tile, letter } = colours[channel]
  const figure = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24" width="256" height="256">
    <rect width="24" height="24" rx="6" fill="${tile}"/>
    <g fill="none" stroke="${letter}" stroke-width="2.4" stroke-linecap="round">
      <circle cx="11.8" cy="11.6" r="5.4"/>
      <path d="m12.4 12.2 6 6"/>
    </g>
  </svg>`
  return `data:image/svg+xml,${encodeURIComponent(figure)}`
}
