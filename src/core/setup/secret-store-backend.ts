import type { App } from '#platform/contract.ts'

const kdeWallets = new Map([
  ['4', 'kwallet'],
  ['5', 'kwallet5'],
  ['6', 'kwallet6'],
])

/** Names the desktop's own secret store, since the runtime knows only some desktops by itself. */
export function chooseSecretStoreBackend(
  commandLine: Pick<App, 'hasSwitch' | 'appendSwitch'>,
  platform: NodeJS.Platform,
  environment: NodeJS.ProcessEnv,
): void {
  if (platform !== 'linux' || commandLine.hasSwitch('password-store')) return
  const desktops = (environment.XDG_CURRENT_DESKTOP ?? '').toUpperCase().split(':')
  const isKde = environment.KDE_FULL_SESSION === 'true' || desktops.some((name) => name.startsWith('KDE'))
  const backend = isKde ? kdeWallets.get(environment.KDE_SESSION_VERSION ?? '') : 'gnome-libsecret'
  if (backend) commandLine.appendSwitch('password-store', backend)
}
