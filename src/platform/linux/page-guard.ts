import type { DevToolsSession } from '../devtools/connection.ts'
import { askToLeave } from './page-scripts/ask-to-leave.ts'
import { copyText } from './page-scripts/copy-text.ts'
import { guardPage, type GuardReport } from './page-scripts/guard-page.ts'
import { showMenu } from './page-scripts/show-menu.ts'

type PageFunction = string | ((...args: never[]) => unknown)

/** What the layer itself runs beside the page, in a world that the page cannot see. */
export interface PageGuard {
  /** From the next document on, or already in the one that is there. */
  install(options?: { readonly isThere: boolean }): Promise<unknown>
  /** Index of the chosen item, or -1. Null is a line between items. */
  showMenu(labels: readonly (string | null)[], x: number, y: number): Promise<number>
  copyText(text: string): Promise<boolean>
  /** Runs a function of ours there, or the text of one. It may use nothing outside its own body. */
  run<Result>(script: PageFunction, args: readonly unknown[]): Promise<Result>
  /** The same for an answer that is no plain data: gives its id. */
  runForObject(script: PageFunction, args: readonly unknown[]): Promise<string>
  askToLeave(): Promise<boolean>
}

const world = 'desktop-runtime'
/** Global name of the function that reports, in that world. */
export const guardBinding = 'report'

interface ContextDescription {
  readonly id: number
  readonly uniqueId: string
  readonly name: string
  readonly auxData: { readonly frameId: string }
}

export function createPageGuard(
  session: DevToolsSession,
  pageId: string,
  onReport: (report: GuardReport) => void,
): PageGuard {
  const contexts = new Set<number>()
  let main: ContextDescription | null = null

  session.on<{ context: ContextDescription }>('Runtime.executionContextCreated', ({ context }) => {
    if (context.name !== world) return
    contexts.add(context.id)
    if (context.auxData.frameId === pageId) main = context
  })
  session.on<{ executionContextId: number }>('Runtime.executionContextDestroyed', ({ executionContextId }) => {
    contexts.delete(executionContextId)
    if (main?.id === executionContextId) main = null
  })
  session.on('Runtime.executionContextsCleared', () => {
    contexts.clear()
    main = null
  })
  session.on<{ name: string; payload: string; executionContextId: number }>('Runtime.bindingCalled', (event) => {
    if (event.name === guardBinding && contexts.has(event.executionContextId)) {
      onReport(JSON.parse(event.payload) as GuardReport)
    }
  })

  const runScript = async <Result>(script: PageFunction, args: readonly unknown[], returnByValue: boolean) => {
    if (!main) throw new Error('The page is not there')
    const { result, exceptionDetails } = await session.send<{
      result: { value: Result; objectId?: string }
      exceptionDetails?: { text: string }
    }>('Runtime.callFunctionOn', {
      functionDeclaration: String(script),
      arguments: args.map((value) => ({ value })),
      uniqueContextId: main.uniqueId,
      userGesture: true,
      awaitPromise: true,
      returnByValue,
    })
    if (exceptionDetails) throw new Error(exceptionDetails.text)
    return result
  }
  const run = async <Result>(script: PageFunction, args: readonly unknown[]) =>
    (await runScript<Result>(script, args, true)).value

  return {
    install: ({ isThere } = { isThere: false }) =>
      Promise.all([
        session.send('Runtime.addBinding', { name: guardBinding, executionContextName: world }),
        session.send('Page.addScriptToEvaluateOnNewDocument', {
          source: `(${String(guardPage)})(${JSON.stringify(guardBinding)})`,
          worldName: world,
          runImmediately: isThere,
        }),
      ]),
    showMenu: (labels, x, y) => run(showMenu, [labels, x, y]),
    copyText: (text) => run(copyText, [text]),
    run,
    runForObject: async (script, args) => (await runScript(script, args, false)).objectId ?? '',
    askToLeave: () => run(askToLeave, []),
  }
}
