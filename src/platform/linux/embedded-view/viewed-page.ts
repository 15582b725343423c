import type { DevToolsConnection, DevToolsSession } from '../../devtools/connection.ts'
import type { WholeRequest } from './document-guard.ts'
import type { PartitionPage } from './partition-browser.ts'
import type { Choice, Question, QuestionAnswer } from './page-scripts/stage-types.ts'
import { type PageReport, watchPage } from './page-scripts/watch-page.ts'
import { SilentPage, within } from './within.ts'

const world = 'web-page-watcher'
const binding = 'tell'
const endLimitMs = 3000
/** In letters. The window would stand still while it lays out millions of them in one line. */
const longestProposal = 2000
const goThere = 'function (address) { top.location.href = address }'
const goElsewhere = 'function (address) { if (new URL(address).host !== location.host) location.href = address }'

export interface PageCompany {
  told(report: PageReport): void
  ask(question: Question): Promise<QuestionAnswer | null>
  /** The page has gone on without an answer. */
  questionEnded(): void
  /** Their paths. */
  chooseFiles(wish: { isMultiple: boolean; accept: string }): Promise<readonly string[]>
  /** Where the pointer was last, in the page. */
  pointer(): { readonly x: number; readonly y: number }
}

/** Everything in a page that asks for the person, or that a picture cannot show. */
export interface ViewedPage {
  follow(): Promise<void>
  pick(choice: Choice): Promise<unknown>
  /** Has the frame that wanted a window go there with the whole page, so that the browser knows who asks the site. */
  lead(frameId: string, request: WholeRequest): Promise<unknown>
  /** From now on it may not hold anybody back. */
  leave(): void
  /**
   * Its scripts never end, or it asks again and again. Whoever wants to know is on the way out, so its questions are over.
   */
  isStuck(limitMs: number): Promise<boolean>
  /** Ends its process. Any address brings it back. */
  end(): Promise<void>
}

interface Dialog {
  readonly type: 'alert' | 'confirm' | 'prompt' | 'beforeunload'
  readonly message: string
  readonly defaultPrompt?: string
  readonly url: string
  readonly frameId: string
}

function questionOf({ type, message, defaultPrompt = '', url }: Dialog): Question {
  const isLeaving = type === 'beforeunload'
  return {
    heading: isLeaving ? 'Leave this page?' : `${URL.parse(url)?.host ?? 'This page'} says`,
    message: isLeaving ? 'Changes that you made may not be saved.' : message,
    fields:
      type === 'prompt' ? [{ label: 'Answer', type: 'text', value: defaultPrompt.slice(0, longestProposal) }] : [],
    accept: isLeaving ? 'Leave' : 'OK',
    cancel: isLeaving ? 'Stay' : type === 'alert' ? null : 'Cancel',
  }
}

export function createViewedPage(
  connection: DevToolsConnection,
  page: PartitionPage,
  company: PageCompany,
): ViewedPage {
  const { id: pageId, session } = page
  /** Worlds of the watcher, by their unique id. */
  const contexts = new Map<string, { readonly part: DevToolsSession; readonly id: number; readonly frameId: string }>()
  let picker: string | undefined
  let isLeft = false
  let isBeingLeft = false
  let lastQuestion: Dialog['type'] | null = null

  const take = (part: DevToolsSession, executionContextId: number, report: PageReport) => {
    if (report.type !== 'picker') return company.told(report)
    picker = [...contexts].findLast(([, { part: of, id }]) => of === part && id === executionContextId)?.[0]
    // A frame knows only its own corner; the pointer tells where that is.
    const { x, y } = company.pointer()
    const { rect, at } = report
    company.told({ ...report, rect: { ...rect, x: rect.x + x - at.x, y: rect.y + y - at.y } })
  }
  const worldOf = (frameId: string) => [...contexts].findLast(([, context]) => context.frameId === frameId)
  /** As if the person had just pressed something there. */
  const callIn = async (uniqueContextId: string | undefined, functionDeclaration: string, value: unknown) => {
    const context = contexts.get(uniqueContextId ?? '')
    const answer = await context?.part.send<{ exceptionDetails?: object }>('Runtime.callFunctionOn', {
      functionDeclaration,
      arguments: [{ value }],
      uniqueContextId,
      userGesture: true,
    })
    return answer !== undefined && !answer.exceptionDetails
  }
  const answerDialog = async (part: DevToolsSession, dialog: Dialog) => {
    lastQuestion = dialog.type
    const { type, frameId } = dialog
    // What an advertisement asks would be answered with what the person is typing into the page around it.
    const isStranger = type === 'prompt' && frameId !== pageId && worldOf(frameId)?.[1].part !== session
    const answer = isLeft || isBeingLeft || isStranger ? null : await company.ask(questionOf(dialog))
    // Nobody could answer in a page that is not shown. It must not stand still for that.
    const accept = answer?.isAccepted ?? (dialog.type === 'alert' || dialog.type === 'beforeunload')
    await part.send('Page.handleJavaScriptDialog', { accept, promptText: answer?.values[0] ?? '' })
  }
  const answerFiles = async (part: DevToolsSession, mode: string, backendNodeId: number | undefined) => {
    const files = await company.chooseFiles({ isMultiple: mode === 'selectMultiple', accept: '' })
    if (files.length > 0) await part.send('DOM.setFileInputFiles', { files, backendNodeId })
  }
  const ignore = (work: Promise<unknown>) => void work.catch(() => undefined)

  /** The page itself, and each frame of another site: these run in processes of their own. */
  const dress = async (part: DevToolsSession): Promise<void> => {
    part.on<{ context: { name: string; id: number; uniqueId: string; auxData: { frameId: string } } }>(
      'Runtime.executionContextCreated',
      ({ context: { name, id, uniqueId, auxData } }) => {
        if (name === world) contexts.set(uniqueId, { part, id, frameId: auxData.frameId })
      },
    )
    part.on<{ executionContextUniqueId: string }>('Runtime.executionContextDestroyed', (event) =>
      contexts.delete(event.executionContextUniqueId),
    )
    part.on<{ name: string; payload: string; executionContextId: number }>('Runtime.bindingCalled', (event) => {
      if (event.name === binding) take(part, event.executionContextId, JSON.parse(event.payload) as PageReport)
    })
    part.on<{ sessionId: string; targetInfo: { type: string } }>('Target.attachedToTarget', (event) => {
      const child = connection.session(event.sessionId)
      if (event.targetInfo.type === 'iframe') ignore(dress(child))
      ignore(child.send('Runtime.runIfWaitingForDebugger'))
    })
    part.on<Dialog>('Page.javascriptDialogOpening', (dialog) => ignore(answerDialog(part, dialog)))
    part.on('Page.javascriptDialogClosed', () => {
      lastQuestion = null
      company.questionEnded()
    })
    part.on<{ frameId: string; url: string; disposition: string }>('Page.frameRequestedNavigation', (event) => {
      if (event.disposition.startsWith('new')) page.announceWindow(event.frameId, event.url)
    })
    part.on<{ mode: string; backendNodeId?: number }>('Page.fileChooserOpened', ({ mode, backendNodeId }) =>
      ignore(answerFiles(part, mode, backendNodeId)),
    )
    await Promise.all([
      part.send('Page.enable'),
      part.send('Runtime.enable'),
      part.send('Runtime.addBinding', { name: binding, executionContextName: world }),
      part.send('Page.addScriptToEvaluateOnNewDocument', {
        source: `(${String(watchPage)})(${JSON.stringify(binding)})`,
        worldName: world,
        runImmediately: true,
      }),
      part.send('Page.setInterceptFileChooserDialog', { enabled: true }),
      part.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }),
    ])
  }

  return {
    follow: () => dress(session),
    pick: (choice) => callIn(picker, 'function (choice) { pickInPage(choice) }', choice),
    async lead(frameId, { address, method }) {
      const isGone = await callIn(worldOf(frameId)?.[0], goThere, address)
      // A mail in a sandbox may open windows, but not lead the page. The page follows its links, but for those to its own
      // host, which would take them for the page's.
      if (!isGone && method === 'GET') await callIn(worldOf(pageId)?.[0], goElsewhere, address)
    },
    leave: () => void (isLeft = true),
    async isStuck(limitMs) {
      // It has something to lose, and waits for the person.
      if (lastQuestion === 'beforeunload') return false
      isBeingLeft = true
      company.questionEnded()
      try {
        await within(limitMs, session.send('Runtime.evaluate', { expression: '0' }))
        return false
      } catch (error) {
        return error instanceof SilentPage
      } finally {
        isBeingLeft = false
      }
    },
    async end() {
      const ended = Promise.withResolvers<void>()
      const unsubscribe = connection.browser.on<{ targetId: string }>('Target.targetCrashed', ({ targetId }) => {
        if (targetId === pageId) ended.resolve()
      })
      ignore(session.send('Page.crash'))
      await within(endLimitMs, ended.promise)
        .catch(() => undefined)
        .finally(unsubscribe)
    },
  }
}
