import type { DevToolsSession } from '../devtools/connection.ts'
import { askToLeave } from './page-scripts/ask-to-leave.ts'
import { copyText } from './page-scripts/copy-text.ts'
import { guardPage, type GuardReport } from './page-scripts/guard-page.ts'
import { showMenu } from './page-scripts/show-menu.ts'

/** What the layer itself runs beside the page, in a world that the page cannot see. */
export interface PageGuard {
  install(): Promise<unknown>
  /** Index of the chosen item, or -1. */
  showMenu(labels: readonly string[], x: number, y: number): Promise<number>
  copyText(text: string): Promise<boolean>
  askToLeave(): Promise<boolean>
}

const world = 'desktop-runtime'
const binding = 'report'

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
    if (event.name === binding && contexts.has(event.executionContextId)) {
      onReport(JSON.parse(event.payload) as GuardReport)
    }
  })

  const run = async <Result>(script: (...args: never[]) => unknown, args: readonly unknown[]): Promise<Result> => {
    if (!main) throw new Error('The page is not there')
    const { result, exceptionDetails } = await session.send<{
      result: { value: Result }
      exceptionDetails?: { text: string }
    }>('Runtime.callFunctionOn', {
      functionDeclaration: String(script),
      arguments: args.map((value) => ({ value })),
      uniqueContextId: main.uniqueId,
      userGesture: true,
      awaitPromise: true,
      returnByValue: true,
    })
    if (exceptionDetails) throw new Error(exceptionDetails.text)
    return result.value
  }

  return {
    install: () =>
      Promise.all([
        session.send('Runtime.addBinding', { name: binding, executionContextName: world }),
        session.send('Page.addScriptToEvaluateOnNewDocument', {
          source: `(${String(guardPage)})(${JSON.stringify(binding)})`,
          worldName: world,
        }),
      ]),
    showMenu: (labels, x, y) => run(showMenu, [labels, x, y]),
    copyText: (text) => run(copyText, [text]),
    askToLeave: () => run(askToLeave, []),
  }
}
