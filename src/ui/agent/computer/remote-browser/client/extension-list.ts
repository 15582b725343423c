import { pause } from '#shared/clock.ts'
import type { DevToolsCall } from '#shared/devtools/calls.ts'
import { filledText, listOf, oneOf, recordOf, text } from '#shared/readers.ts'
import type { BrowserExtension } from './snapshot.ts'

export const extensionsPage = 'chrome://extensions/'

interface ListedExtension {
  readonly id: string
  readonly name: string
  readonly version: string
  readonly state: string
  readonly type: 'EXTENSION'
}

const listedExtensions = listOf(
  recordOf<ListedExtension>({ id: filledText, name: text, version: text, state: text, type: oneOf('EXTENSION') }, {}),
)

/** Only the browser's own page of extensions may ask this. */
const question = `location.href.startsWith('${extensionsPage}')
  ? chrome.developerPrivate.getExtensionsInfo({ includeDisabled: true, includeTerminated: true })
  : null`

const answerMs = 3000
const againMs = 100

/** The page is there before it has loaded. */
async function ask(call: DevToolsCall, sessionId: string): Promise<unknown> {
  const expression = { expression: question, awaitPromise: true, returnByValue: true }
  for (const end = Date.now() + answerMs; ; await pause(againMs)) {
    const answer = await call('Runtime.evaluate', expression, sessionId).catch(() => null)
    if (answer?.result.value || Date.now() > end) return answer?.result.value
  }
}

/** Every extension, read from a page that nobody sees. */
export async function listAllExtensions(call: DevToolsCall): Promise<BrowserExtension[]> {
  const { targetId } = await call('Target.createTarget', { url: extensionsPage, hidden: true, background: true })
  try {
    const { sessionId } = await call('Target.attachToTarget', { targetId, flatten: true })
    const listed = listedExtensions(await ask(call, sessionId))
    if (!listed) throw new Error('Chrome extension list unavailable.')
    return listed.map(({ id, name, version, state }) => ({ id, name, version, enabled: state === 'ENABLED' }))
  } finally {
    await call('Target.closeTarget', { targetId }).catch(() => undefined)
  }
}

/** Those that were loaded from a folder. */
export async function listUnpackedExtensions(call: DevToolsCall): Promise<BrowserExtension[]> {
  const { extensions } = await call('Extensions.getExtensions')
  return extensions.map(({ id, name, version, enabled }) => ({ id, name, version, enabled }))
}

const maxPathLength = 4096

export function checkRemoteFolderPath(path: string): string {
  if (!path.startsWith('/') || path.includes('\0') || path.length > maxPathLength) {
    throw new Error('Enter an absolute folder path on the remote computer.')
  }
  return path
}

export function isExtensionPageOf(address: string, extensionId?: string): boolean {
  const url = URL.parse(address)
  return url?.protocol === 'chrome-extension:' && (extensionId === undefined || url.host === extensionId)
}
