import { pause } from '#shared/clock.ts'
import type { Rectangle } from '../../contract.ts'
import type { FormWindow } from '../../question-contract.ts'
import type { LinuxWindow } from '../main-window.ts'
import { createPageGuard } from '../page-guard.ts'
import { fillWindow, neededHeight } from './page-scripts/fill-window.ts'
import type { QuestionBrowser } from './question-browser.ts'
import { stayAbove } from './stay-above.ts'
import { windowStyle } from './style.ts'
import { readTypefaces } from './typefaces.ts'

export interface SmallWindowOptions {
  readonly address: string
  readonly markup: string
  readonly width: number
  readonly height: number
}

export interface SmallWindow extends FormWindow {
  /** Makes it as high as its content. */
  fit(): Promise<void>
}

/** In the middle, but never with its title out of reach. */
const over = (owner: Rectangle, width: number, height: number) => ({
  left: Math.round(owner.x + (owner.width - width) / 2),
  top: Math.round(owner.y + Math.max(0, (owner.height - height) / 2)),
  width,
  height,
})

export async function openSmallWindow(
  browser: QuestionBrowser,
  owner: Pick<LinuxWindow, 'bounds' | 'isDestroyed' | 'onClose' | 'processId' | 'pageFolder'>,
  { address, markup, width, height }: SmallWindowOptions,
  signal: AbortSignal,
): Promise<SmallWindow> {
  // Read while the window is on its way. Without them it is as good a question.
  const typefaces = readTypefaces(owner.pageFolder).catch(() => '')
  const opened = await browser.open(address)
  const { chromium, session, pageId } = opened
  const { browser: all } = chromium.connection

  const ended = Promise.withResolvers<void>()
  const died = () => ended.reject(new Error('The window closed unexpectedly'))
  const close = () => {
    all.send('Target.closeTarget', { targetId: pageId }).catch(() => undefined)
    // Nobody can answer it any more.
    ended.resolve()
  }
  const ends = [
    all.on<{ targetId: string }>('Target.targetDestroyed', ({ targetId }) => {
      if (targetId === pageId) ended.resolve()
    }),
    all.on<{ targetId: string }>('Target.targetCrashed', ({ targetId }) => {
      if (targetId !== pageId) return
      session.abandon("the page's process has ended")
      died()
      close()
    }),
    owner.onClose(close),
  ]
  void chromium.ended.then(died)
  signal.addEventListener('abort', close)
  const cleanUp = () => {
    for (const end of ends) end()
    signal.removeEventListener('abort', close)
    browser.closed(opened)
  }
  ended.promise.then(cleanUp, cleanUp)
  // While the window was on its way, nobody listened.
  if (signal.aborted || owner.isDestroyed()) close()

  const place = async (wantedHeight: number) => {
    const { windowId } = await all.send<{ windowId: number }>('Browser.getWindowForTarget', { targetId: pageId })
    await all.send('Browser.setWindowBounds', { windowId, bounds: over(owner.bounds(), width, wantedHeight) })
  }
  const guard = createPageGuard(session, pageId, () => undefined)
  const fill = async () => {
    const loaded = new Promise<void>((resolve) => void session.on('Page.loadEventFired', () => resolve()))
    await Promise.all([
      place(height),
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      guard.install({ isThere: true }),
      session.send('Runtime.runIfWaitingForDebugger'),
    ])
    await loaded
    await guard.run(fillWindow, [(await typefaces) + windowStyle, markup])
  }
  const filled = fill()
  // Whoever runs something in it learns of the failure.
  filled.catch(() => undefined)
  if (chromium.processId !== undefined && owner.processId !== undefined) {
    // Where this cannot be had, it is a window like any other.
    stayAbove(chromium.processId, owner.processId, signal).catch(() => undefined)
  }

  return {
    async run<Result>(script: (...args: never[]) => Result, args: readonly unknown[]): Promise<Awaited<Result>> {
      try {
        await filled
        return await guard.run<Awaited<Result>>(script, args)
      } catch (error) {
        // It fails a moment before the window counts as closed, which says more.
        await Promise.race([ended.promise, pause(1000)])
        throw error
      }
    },
    close,
    closed: ended.promise,
    async fit() {
      await filled
      await place(await guard.run<number>(neededHeight, []))
    },
  }
}
