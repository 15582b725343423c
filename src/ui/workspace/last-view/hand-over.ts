import { conversationKey } from '#shared/keys.ts'
import type { WorkspaceController } from '#ui/state/controller/types.ts'
import { composerField } from '../conversation/composer-focus.ts'
import type { EarlyInput } from './stand-in.ts'

const openConversation = (workspace: WorkspaceController) => {
  const { page, conversationId } = workspace.getSnapshot()
  return { agentId: page?.selected_agent?.id ?? null, conversationId }
}

/** Puts the person into the page itself where they were in the last view. Called while its first frame is made. */
export function handOver(workspace: WorkspaceController, input: EarlyInput): void {
  const { agentId, conversationId } = openConversation(workspace)
  if (agentId !== null) {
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
    if (target instanceof HTMLElement) target.click()
    else target?.closest('button')?.click()
  })
}
