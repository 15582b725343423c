import { join } from 'node:path'

export interface BrowserProfileLocation {
  /** The product, as the person knows it. */
  readonly name: string
  readonly dir: string
}

type Folders = readonly (readonly [name: string, folder: string])[]

const macFolders: Folders = [
  ['Google Chrome', 'Google/Chrome'],
  ['Arc', 'Arc/User Data'],
  ['Brave', 'BraveSoftware/Brave-Browser'],
  ['Microsoft Edge', 'Microsoft Edge'],
  ['Google Chrome Beta', 'Google/Chrome Beta'],
  ['Google Chrome Canary', 'Google/Chrome Canary'],
  ['Chromium', 'Chromium'],
]
const windowsFolders: Folders = [
  ['Google Chrome', 'Google/Chrome/User Data'],
  ['Brave', 'BraveSoftware/Brave-Browser/User Data'],
  ['Microsoft Edge', 'Microsoft/Edge/User Data'],
  ['Arc', 'Packages/TheBrowserCompany.Arc_ttt1ap7aakyb4/LocalCache/Local/Arc/User Data'],
  ['Chromium', 'Chromium/User Data'],
]
const otherFolders: Folders = [
  ['Google Chrome', 'google-chrome'],
  ['Brave', 'BraveSoftware/Brave-Browser'],
  ['Microsoft Edge', 'microsoft-edge'],
  ['Chromium', 'chromium'],
]

/** Where the browsers that a person may have keep what they are doing. */
export function browserProfileLocations(
  platform: NodeJS.Platform,
  home: string,
  environment: NodeJS.ProcessEnv,
): readonly BrowserProfileLocation[] {
  const below = (base: string, folders: Folders) => folders.map(([name, folder]) => ({ name, dir: join(base, folder) }))
  if (platform === 'darwin') return below(join(home, 'Library/Application Support'), macFolders)
  if (platform === 'win32') return below(environment.LOCALAPPDATA || join(home, 'AppData/Local'), windowsFolders)
  return below(environment.XDG_CONFIG_HOME || join(home, '.config'), otherFolders)
}

const endpointPath = /^\/devtools\/browser\/[A-Za-z0-9-]{1,64}$/

/** Reads the file in which a browser says where its remote debugging listens. */
export function parseDevToolsActivePort(text: string): string | null {
  const [port = '', path = ''] = text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
  const isPort = /^\d{1,5}$/.test(port) && Number(port) >= 1 && Number(port) <= 65_535
  return isPort && endpointPath.test(path) ? `ws://127.0.0.1:${Number(port)}${path}` : null
}

export interface DevToolsEndpoint {
  readonly name: string
  readonly endpoint: string
}

interface Discovery {
  readonly profiles: readonly BrowserProfileLocation[]
  readFile(path: string): Promise<string>
  modifiedAt(path: string): Promise<number>
  /** A browser that died leaves its file behind, newer than that of one that lives. */
  isListening(endpoint: string): Promise<boolean>
}

/** The browsers that let themselves be used, the one first that began with it last. */
export async function findDevToolsEndpoints(discovery: Discovery): Promise<readonly DevToolsEndpoint[]> {
  const { profiles, readFile, modifiedAt, isListening } = discovery
  const found = await Promise.all(
    profiles.map(async ({ name, dir }) => {
      const file = join(dir, 'DevToolsActivePort')
      try {
        const endpoint = parseDevToolsActivePort(await readFile(file))
        const isAlive = endpoint !== null && (await isListening(endpoint))
        return isAlive ? [{ name, endpoint, time: await modifiedAt(file) }] : []
      } catch {
        return []
      }
    }),
  )
  return found
    .flat()
    .toSorted((first, second) => second.time - first.time)
    .map(({ name, endpoint }) => ({ name, endpoint }))
}
