import type { WebSourcePart } from '#shared/records/message-part.ts'

export function webSourceHost(url: string): string {
  return (URL.parse(url)?.hostname ?? url).replace(/^www\./, '')
}

const maxChips = 3

/** The first source of each host, a few of them; the others are shown on request. */
export function chosenSources(sources: readonly WebSourcePart[]): WebSourcePart[] {
  const hosts = new Set<string>()
  const first = sources.filter(({ url }) => {
    const host = webSourceHost(url)
    const isNew = !hosts.has(host)
    hosts.add(host)
    return isNew
  })
  return first.slice(0, maxChips)
}

export function sourceIconAddress({ preview_url }: WebSourcePart): string | undefined {
  return preview_url && `${preview_url}&asset=icon`
}
