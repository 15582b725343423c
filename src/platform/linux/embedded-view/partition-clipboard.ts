import type { DevToolsSession } from '../../devtools/connection.ts'
import type { PastedContent } from './page-scripts/stage-types.ts'
import * as scripts from './page-scripts/clipboard.ts'

/** Nobody can reach it: the guard answers for it, once. */
export const clipboardAddress = 'https://clipboard.invalid/'
const { origin } = new URL(clipboardAddress)

/**
 * A browser without a window has a clipboard of its own. A page of ours fills and reads it, so that web pages get true
 * copy and paste. The same page makes pictures smaller.
 */
export interface PartitionClipboard {
  read(): Promise<PastedContent>
  write(content: PastedContent): Promise<void>
  shrink(picture: ShrinkRequest): Promise<{ width: number; height: number; base64: string }>
}

export interface ShrinkRequest {
  readonly data: string
  readonly width: number
  readonly quality: number
}

export async function openClipboard(browser: DevToolsSession, session: DevToolsSession): Promise<PartitionClipboard> {
  await Promise.all([
    session.send('Page.enable'),
    session.send('Emulation.setFocusEmulationEnabled', { enabled: true }),
    browser.send('Browser.grantPermissions', {
      origin,
      permissions: ['clipboardReadWrite', 'clipboardSanitizedWrite'],
    }),
  ])
  const loaded = new Promise<void>((resolve) =>
    session.on<{ frame: { url: string } }>('Page.frameNavigated', ({ frame }) => {
      if (frame.url.startsWith(origin)) resolve()
    }),
  )
  await session.send('Page.navigate', { url: clipboardAddress })
  await loaded

  const run = async <Result>(script: (value: never) => unknown, value?: unknown): Promise<Result> => {
    const { result, exceptionDetails } = await session.send<{
      result: { value: Result }
      exceptionDetails?: { text: string; exception?: { description?: string } }
    }>('Runtime.evaluate', {
      expression: `(${String(script)})(${JSON.stringify(value ?? null)})`,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    })
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result.value
  }
  return {
    read: () => run(scripts.readClipboard),
    write: (content) => run(scripts.writeClipboard, content),
    shrink: (picture) => run(scripts.shrinkPicture, picture),
  }
}
