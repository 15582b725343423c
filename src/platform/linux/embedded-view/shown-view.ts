import type { Point, Rectangle } from '../../contract.ts'
import type { WebViewOptions } from '../../web-view-contract.ts'
import { type DeveloperTools, openDeveloperTools } from './developer-tools.ts'
import { createOpenQuestion, type OpenQuestion } from './open-question.ts'
import type { PageScreen } from './page-screen.ts'
import type { Display, StageReport } from './page-scripts/stage-types.ts'
import type { Actor, Stage } from './stage.ts'
import { quietly, type ViewParts, type WithParts } from './view-parts.ts'

/** A view as the person sees it: the page or its developer tools, at its place in the window. */
export interface ShownView {
  readonly actor: Actor
  ask: OpenQuestion['ask']
  isAsking: OpenQuestion['isOpen']
  /** The page has gone on without an answer. */
  questionEnded(): void
  /** Where the pointer was last, in the page. */
  pointer(): Point
  rectangle(): Rectangle | null
  place(rectangle: Rectangle | null): void
  /** A picture of the page; null shows nothing. */
  picture(data: string | null, drawn: () => void): void
  hasTools(): boolean
  toggleTools(): void
  inspect(point: Point): void
  focus(): void
  edit(command: string): void
  closed(): Promise<unknown>
}

const patienceMs = 5000

export function createShownView(
  options: Pick<WebViewOptions, 'cornerRadius' | 'windowKeys' | 'takeKey'>,
  stage: () => Stage | null,
  withParts: WithParts,
  /** The page leaves the person without an answer, or has answered after all. */
  onStuck: (isStuck: boolean) => void,
): ShownView {
  let pointer: Point = { x: 0, y: 0 }
  let rectangle: Rectangle | null = null
  const question = createOpenQuestion(async (asked) => (await stage()?.call(actor, 'ask', asked)) ?? null)
  let tools: DeveloperTools | null = null
  let wantsTools = false

  const shownScreen = ({ screen }: ViewParts): PageScreen => tools ?? screen
  const takeInput = (message: Exclude<StageReport, { type: 'scheme' }>, parts: ViewParts): Promise<unknown> => {
    const screen = shownScreen(parts)
    switch (message.type) {
      case 'pointer':
        return screen.pointer(message)
      case 'key':
        return message.isDown && options.takeKey(message) ? Promise.resolve() : screen.key(message)
      case 'compose':
        return screen.compose(message.text)
      case 'insert':
        return screen.insert(message.text)
      case 'paste':
        return parts.partition.clipboard.write(message.content).then(() => screen.edit('paste'))
      case 'picked':
        return parts.viewed.pick(message.choice)
      case 'enter':
        return screen.enter(message.isBack)
    }
  }
  /** Says so when the page takes no notice of what the person does. */
  const watched = async (message: StageReport, taken: Promise<unknown>) => {
    let isStuck = false
    const isPress = message.type === 'key' || (message.type === 'pointer' && message.kind === 'down')
    const timer = setTimeout(() => {
      // While it asks something, or is halted in the developer tools, it takes no notice either.
      isStuck = isPress && !question.isOpen() && !wantsTools
      if (isStuck) onStuck(true)
    }, patienceMs)
    try {
      await taken
      if (isStuck) onStuck(false)
    } finally {
      clearTimeout(timer)
    }
  }
  const actor: Actor = {
    cornerRadius: options.cornerRadius,
    windowKeys: options.windowKeys,
    take(message) {
      if (message.type === 'scheme') return quietly(show())
      if (message.type === 'pointer') pointer = { x: message.x, y: message.y }
      quietly(withParts((parts) => watched(message, takeInput(message, parts))))
    },
  }

  /** What is done for the newest wish only: a pane that is dragged has many. */
  const followNewest = (work: (parts: ViewParts) => Promise<unknown>) => {
    let following: Promise<void> | null = null
    let isDone = true
    return () => {
      isDone = false
      following ??= withParts(async (parts) => {
        try {
          while (!isDone) {
            isDone = true
            await work(parts)
          }
        } finally {
          // At once, or a wish that comes now would be forgotten.
          following = null
        }
      })
      return following
    }
  }
  let display: Display | null = null
  const placeStage = followNewest(async () => {
    display = (await stage()?.place(actor, rectangle)) ?? null
    if (display) question.pageShown()
  })
  // A page that asks something answers nothing else. The window must not wait for it.
  const placePage = followNewest(async (parts) => {
    const { screen, sleep, partition, page } = parts
    const current = shownScreen(parts)
    if (rectangle && display) {
      const { width, height } = rectangle
      partition.setFront(page.id)
      await sleep.setAwake(true)
      if (current !== screen) await screen.hide()
      await current.show({ width, height, ...display })
    } else {
      await tools?.hide()
      await screen.hide()
      if (!question.isOpen()) await sleep.setAwake(false)
    }
  })
  const show = () => placeStage().then(placePage)

  let changingTools: Promise<void> | null = null
  const followTools = async ({ partition, page }: ViewParts) => {
    while (wantsTools !== (tools !== null)) {
      const last = tools
      tools = null
      if (wantsTools) {
        const opened = await openDeveloperTools(partition.connection, page.id, (data, drawn) => {
          const current = tools === opened ? stage() : null
          if (current) current.picture(actor, data, drawn)
          else drawn()
        })
        tools = opened
      }
      await last?.close()
      await show()
    }
  }
  const changeTools = (isWanted: boolean) => {
    wantsTools = isWanted
    changingTools ??= withParts((parts) =>
      followTools(parts)
        .catch(() => {
          // They did not open; the page is still there.
          wantsTools = false
        })
        .finally(() => (changingTools = null)),
    )
    return changingTools
  }

  return {
    actor,
    ask: (asked) => question.ask(asked).finally(() => quietly(placePage())),
    isAsking: question.isOpen,
    questionEnded() {
      question.end()
      quietly(stage()?.call(actor, 'endQuestion'))
    },
    pointer: () => pointer,
    rectangle: () => rectangle,
    place(next) {
      rectangle = next
      quietly(show())
    },
    picture(data, drawn) {
      const current = tools ? null : stage()
      if (current) current.picture(actor, data, drawn)
      else drawn()
    },
    hasTools: () => wantsTools,
    toggleTools: () => quietly(changeTools(!wantsTools)),
    inspect: ({ x, y }) =>
      quietly(
        withParts(async ({ page }) => {
          await changeTools(true)
          await tools?.startPicking()
          const press = (type: string, button: string) =>
            page.session.send('Input.dispatchMouseEvent', { type, x, y, button, clickCount: 1 })
          await press('mouseMoved', 'none')
          await press('mousePressed', 'left')
          await press('mouseReleased', 'left')
        }),
      ),
    // Its browser may need seconds to start.
    focus: () => quietly(placeStage().then(() => stage()?.call(actor, 'takeKeys'))),
    edit(command) {
      // The window's own field gets what another program has copied.
      if (command === 'paste') quietly(stage()?.paste(actor))
      else quietly(withParts((parts) => shownScreen(parts).edit(command)))
    },
    async closed() {
      await Promise.all([stage()?.place(actor, null), tools?.close()])
    },
  }
}
