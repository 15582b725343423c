import { flushSync } from 'react-dom'
import { pause } from '#shared/clock.ts'
import { conversationKey } from '#shared/keys.ts'
import { loadCode } from '#ui/base/common/late-code.ts'
import { composerField } from '#ui/conversation/composer/composer-focus.ts'
import type { WorkspaceController, WorkspaceSnapshot } from '#ui/state/controller/types.ts'
import { joinParagraphs } from '#ui/state/conversation/messages.ts'
import { conversationContentOf } from '../centre-view.ts'
import { keysBeforePage } from '../command-menu/typed-keys.ts'
import { messagePlaces } from './message-places.ts'
import { controlAt, type EarlyInput, nameOf, type StandIn } from './stand-in.ts'

/** For measurements. */
export const pageStandsMark = 'page-stands'

/** Longer than this, nobody takes the last view for the page. */
const dataLimitMs = 1500
/** For what is drawn a little after its message, such as cards. */
const settleLimitMs = 1500
/** A busy machine may need long until the page's own message box takes letters. */
const boxLimitMs = 15_000

function untilSnapshot(workspace: WorkspaceController, isReady: (snapshot: WorkspaceSnapshot) => boolean) {
  return new Promise<void>((resolve) => {
    const check = () => {
      if (!isReady(workspace.getSnapshot())) return
      end()
      resolve()
    }
    const end = workspace.subscribe(check)
    check()
  })
}

const showsConversation = (snapshot: WorkspaceSnapshot) =>
  conversationContentOf(snapshot) === 'conversation' && !snapshot.pending

/** Settles once the page can draw what the last view shows. */
export async function untilDataIsThere(workspace: WorkspaceController, standIn: StandIn): Promise<void> {
  const isThere = untilSnapshot(workspace, showsConversation)
  await Promise.race([Promise.all([isThere, loadCode(standIn.lateCode)]), pause(dataLimitMs)])
}

/** A box that is locked would take nothing. */
const isFree = (snapshot: WorkspaceSnapshot) => showsConversation(snapshot) && snapshot.held === null

/** The page's message box is on its way. It is not where the page has something else to say. */
const isBoxComing = (snapshot: WorkspaceSnapshot) =>
  !isFree(snapshot) &&
  (snapshot.session.state === 'signed_in' || snapshot.session.navigationGeneration === undefined) &&
  ['conversation', 'opening', 'loading'].includes(conversationContentOf(snapshot))

/** Brings the page, which stands behind the last view, to the front as soon as nothing moves by it. */
export async function takeOver(workspace: WorkspaceController, standIn: StandIn): Promise<void> {
  const start = performance.now()
  const isWithin = (limitMs: number) => performance.now() < start + limitMs
  const mustWait = () =>
    isBoxComing(workspace.getSnapshot())
      ? isWithin(boxLimitMs)
      : standIn.places !== messagePlaces() && isWithin(settleLimitMs)
  while (!standIn.isPressed() && mustWait()) await new Promise(requestAnimationFrame)
  const input = standIn.read()
  if (!input) return
  const canTake = isFree(workspace.getSnapshot())
  if (canTake) handOverText(workspace, input)
  // The text is in the page's own box by then, and no other key comes in between.
  queueMicrotask(() => {
    standIn.leave()
    performance.mark(pageStandsMark)
    if (input.selection) placeCaret(input)
    const control = input.pressed && canTake && controlAt(input.pressed)
    if (control && nameOf(control) === input.pressed?.control) control.click()
    // Before the next key is heard, which is for the menu too.
    if (input.menuKeys) flushSync(() => keysBeforePage.set(input.menuKeys))
  })
  if (canTake) return
  await untilSnapshot(workspace, isFree)
  // What waits for the same moment comes first.
  await pause(0)
  handOverText(workspace, input)
}

function handOverText(workspace: WorkspaceController, { conversation, sent, before, text }: EarlyInput): void {
  const { page, conversationId } = workspace.getSnapshot()
  const agentId = page?.selected_agent?.id
  if (agentId === undefined || (sent === null && text === before)) return
  const add = (more: string) =>
    workspace.setComposer(agentId, (values) => ({ ...values, text: joinParagraphs([values.text, more]) }))
  const isSame = conversation === conversationKey(agentId, conversationId)
  // What cannot be sent stays in the box.
  if (sent !== null && isSame) workspace.send(sent, agentId, conversationId).catch(() => undefined)
  else if (sent !== null) add(sent)

  if (isSame && workspace.getSnapshot().text === before) {
    workspace.setComposer(agentId, (values) => ({ ...values, text }))
  } else if (text !== before) add(text.startsWith(before) ? text.slice(before.length) : text)
}

/** The page's box is still the plain one, since the editor waits for the page to be shown. */
function placeCaret({ text, selection }: EarlyInput): void {
  const field = composerField()
  field?.focus()
  if (field instanceof HTMLTextAreaElement && field.value === text) field.setSelectionRange(...selection!)
}
