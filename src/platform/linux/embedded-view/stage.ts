import { makeListField } from '#shared/page-stream/page-scripts/list-field.ts'
import type { Rectangle } from '../../contract.ts'
import type { DevToolsSession } from '../../devtools/connection.ts'
import { editText } from '../edit-text.ts'
import { guardBinding, type PageGuard } from '../page-guard.ts'
import { askPerson } from './page-scripts/ask-person.ts'
import { layStage } from './page-scripts/lay-stage.ts'
import type { Display, PageStage, StageReport } from './page-scripts/stage-types.ts'
import { takeInput } from './page-scripts/take-input.ts'
import { createPictures, picturePath } from './pictures.ts'

export interface Actor {
  readonly cornerRadius: number
  readonly windowKeys: readonly string[]
  take(report: StageReport): void
}

type StageOperation = Exclude<keyof PageStage, 'host' | 'root' | 'view' | 'canvas' | 'keys' | 'say' | 'place'>

type StageAnswer<Operation extends StageOperation> = Awaited<ReturnType<PageStage[Operation]>>

/** The place of web pages in the main window. One of them is on it, or none. */
export interface Stage {
  /** Null when the page is not on the stage afterwards. */
  place(actor: Actor, rectangle: Rectangle | null): Promise<Display | null>
  isOn(actor: Actor): boolean
  /** Null shows nothing. */
  picture(actor: Actor, data: string | null, drawn: () => void): void
  /** Null when the page is not on the stage. */
  call<Operation extends StageOperation>(
    actor: Actor,
    operation: Operation,
    ...args: Parameters<PageStage[Operation]>
  ): Promise<StageAnswer<Operation> | null>
  chooseFiles(actor: Actor, wish: { isMultiple: boolean; accept: string }): Promise<readonly string[]>
  /** Lets the window paste into its own field on the stage, which is how a page gets what another program copied. */
  paste(actor: Actor): Promise<void>
  take(report: StageReport): void
  pictureRequested(requestId: string): void
  /** The window's page loads anew. */
  reset(): void
}

function callStage(operation: keyof PageStage, args: readonly unknown[]): unknown {
  return (globalThis.pageStage![operation] as (...args: readonly unknown[]) => unknown)(...args)
}

export function createStage(session: DevToolsSession, guard: PageGuard): Stage {
  const pictures = createPictures(session)
  let laid: Promise<void> | null = null
  let onStage: Actor | null = null

  const lay = async (windowKeys: readonly string[]) => {
    await guard.run(layStage, [guardBinding, picturePath])
    await guard.run(takeInput, [windowKeys])
    await guard.run(`() => (${String(askPerson)})(${String(makeListField)})`, [])
  }

  return {
    async place(actor, rectangle) {
      const isNew = rectangle !== null && onStage !== actor
      if (rectangle) onStage = actor
      else if (onStage === actor) onStage = null
      else return null
      // Most people never open a web page here, so the window does not start with this.
      if (!laid) {
        const laying = lay(actor.windowKeys)
        laid = laying
        laying.catch(() => {
          if (laid === laying) laid = null
        })
      }
      await laid
      if (rectangle && onStage !== actor) return null
      if (isNew) {
        await guard.run(callStage, ['withdrawQuestion', []])
        // The page before it would be seen for a moment.
        await guard.run(callStage, ['clear', []])
      }
      return guard.run<Display>(callStage, ['place', [rectangle, actor.cornerRadius]])
    },
    isOn: (actor) => onStage === actor,
    picture(actor, data, drawn) {
      if (onStage !== actor) return drawn()
      if (data !== null) return pictures.send(data, drawn)
      guard.run(callStage, ['clear', []]).then(drawn, drawn)
    },
    call: (actor, operation, ...args) =>
      onStage === actor ? guard.run(callStage, [operation, args]) : Promise.resolve(null),
    async chooseFiles(actor, wish) {
      if (onStage !== actor) return []
      const objectId = await guard.runForObject(callStage, ['chooseFiles', [wish]])
      const { result } = await session.send<{ result: { name: string; value?: { objectId?: string } }[] }>(
        'Runtime.getProperties',
        { objectId, ownProperties: true },
      )
      const files = result.filter(({ name }) => /^\d+$/.test(name))
      return Promise.all(
        files.map(async ({ value }) => {
          const { path } = await session.send<{ path: string }>('DOM.getFileInfo', { objectId: value?.objectId })
          return path
        }),
      )
    },
    async paste(actor) {
      if (onStage === actor) await editText(session, 'paste')
    },
    take: (report) => onStage?.take(report),
    pictureRequested: pictures.requested,
    reset() {
      laid = null
      onStage = null
      pictures.reset()
    },
  }
}
