import { pause } from '#shared/clock.ts'
import { conversationKey } from '#shared/keys.ts'
import { loadCode } from '#ui/base/common/late-code.ts'
import type { WorkspaceController } from '#ui/state/controller/types.ts'
import { conversationContentOf } from '../centre-view.ts'
import { composerField } from '../conversation/composer-focus.ts'
import { messagePlaces } from './message-places.ts'
import type { EarlyInput, StandIn } from './stand-in.ts'

/** For measurements. */
export const pageStandsMark = 'page-stands'

/** Longer than this, nobody takes the last view for the page. */
const dataLimitMs = 1500
/** For what is drawn a little after its message, such as cards. */
const settleLimitMs = 1500

/** Settles once the page can draw what the last view shows. */
export async function untilDataIsThere(workspace: WorkspaceController, standIn: StandIn): Promise<void> {
  const isThere = new Promise<void>((resolve) => {
    const check = () => {
      const snapshot = workspace.getSnapshot()
      if (conversationContentOf(snapshot) === 'conversation' && !snapshot.pending) resolve()
    }
    workspace.subscribe(check)
    check()
  })
  await Promise.race([Promise.all([isThere, loadCode(standIn.lateCode)]), pause(dataLimitMs)])
}

/** Brings the page, which stands behind the last view, to the front as soon as nothing moves by it. */
export async function takeOver(workspace: WorkspaceController, standIn: StandIn): Promise<void> {
  const end = performance.now() + settleLimitMs
  while (standIn.places !== messagePlaces() && !standIn.isPressed() && performance.now() < end) {
    await new Promise(requestAnimationFrame)
  }
  const input = standIn.leave()
  performance.mark(pageStandsMark)
  if (input) handOver(workspace, input)
}

/** Puts the person into the page where they were in the last view. */
function handOver(workspace: WorkspaceController, input: EarlyInput): void {
  const { page, conversationId } = workspace.getSnapshot()
  const agentId = page?.selected_agent?.id
  if (agentId !== undefined) {
    const add = (text: string) => workspace.setComposer(agentId, (values) => ({ ...values, text: values.text + text }))
    if (input.sent !== null && input.conversation === conversationKey(agentId, conversationId)) {
      // What cannot be sent stays in the box.
      workspace.send(input.sent, agentId, conversationId).catch(() => undefined)
    } else if (input.sent !== null) add(input.sent)
    if (input.typed) add(input.typed)
  }
  // The letters are in the box by then, and no other key comes in between.
  queueMicrotask(() => {
    const field = input.selection && composerField()
    field?.focus()
    if (field instanceof HTMLTextAreaElement) field.setSelectionRange(...input.selection!)
    if (!input.pressed) return
    const target = document.elementFromPoint(input.pressed.clientX, input.pressed.clientY)
    target?.closest<HTMLElement>('button, a, [role=button]')?.click()
  })
}
