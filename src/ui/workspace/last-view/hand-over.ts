import { flushSync } from 'react-dom'
import { pause } from '#shared/clock.ts'
import { conversationKey, readConversationKey } from '#shared/keys.ts'
import { loadCode } from '#ui/base/common/late-code.ts'
import { composerField } from '#ui/conversation/composer/composer-focus.ts'
import type { WorkspaceController, WorkspaceSnapshot } from '#ui/state/controller/types.ts'
import { joinParagraphs } from '#ui/state/conversation/messages.ts'
import { conversationContentOf } from '../centre-view.ts'
import { keysBeforePage } from '../command-menu/typed-keys.ts'
import { showConversation } from '../conversation/show-conversation.ts'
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

/** The message box is there too. While a message is on its way, the next one can be written. */
const showsConversation = (snapshot: WorkspaceSnapshot) =>
  conversationContentOf(snapshot) === 'conversation' && (!snapshot.pending || snapshot.sending)

/** Settles once the page can draw what the last view shows. */
export async function untilDataIsThere(workspace: WorkspaceController, standIn: StandIn): Promise<void> {
  const isThere = untilSnapshot(workspace, showsConversation)
  await Promise.race([Promise.all([isThere, loadCode(standIn.lateCode)]), pause(dataLimitMs)])
}

/** The sign-in has ended. Until the core has told of it, nobody knows. */
const isSignedOut = ({ session }: WorkspaceSnapshot) =>
  session.state !== 'signed_in' && session.navigationGeneration !== undefined

/** The page's message box is on its way. It is not where the page has something else to say. */
const isBoxComing = (snapshot: WorkspaceSnapshot) =>
  !showsConversation(snapshot) &&
  !isSignedOut(snapshot) &&
  ['conversation', 'opening', 'loading'].includes(conversationContentOf(snapshot))

/** Brings the page, which stands behind the last view, to the front as soon as nothing moves by it. */
export async function takeOver(workspace: WorkspaceController, standIn: StandIn): Promise<void> {
  const start = performance.now()
  const isWithin = (limitMs: number) => performance.now() < start + limitMs
  const mustWait = () =>
    isBoxComing(workspace.getSnapshot())
      ? isWithin(boxLimitMs)
      : standIn.places !== messagePlaces() && isWithin(settleLimitMs)
  const keep = createKeeper(workspace, standIn.draft)
  while (!standIn.isPressed() && mustWait()) {
    await new Promise(requestAnimationFrame)
    const input = standIn.read()
    if (input) keep(input)
  }
  const input = standIn.read()
  if (!input) return
  const canTake = showsConversation(workspace.getSnapshot())
  void handOverText(workspace, keep, input)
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
}

type Keeper = (input: EarlyInput) => string

/**
 * Brings what is written in the last view into its draft again and again, since nobody knows when the application ends.
 * Gives what the draft had besides: the last view, which began with `draft`, may be older.
 */
function createKeeper(workspace: WorkspaceController, draft: string): Keeper {
  let older = ''
  /** The beginning of the last view's text that `older` has already. */
  let known = ''
  let seen = draft
  let written = draft
  return ({ conversation, sent, text }) => {
    const all = joinParagraphs([sent ?? '', text])
    if (all === seen || !workspace.getSnapshot().data) return older
    const isShown = workspace.writeDraft(conversation, (own) => {
      if (own !== written) [older, known] = [own, seen]
      written = joinParagraphs([older, all.startsWith(known) ? all.slice(known.length) : all])
      return written
    })
    seen = all
    // After a crash the page opens another one. Nobody is led away from what they write.
    const named = readConversationKey(conversation)
    if (!isShown && named) showConversation(workspace, named.agentId, named.conversationId)
    return older
  }
}

/** Before the next key comes, if the page has the person's data already. */
async function handOverText(workspace: WorkspaceController, keep: Keeper, input: EarlyInput): Promise<void> {
  const isDecided = (snapshot: WorkspaceSnapshot) => snapshot.data !== null || isSignedOut(snapshot)
  if (!isDecided(workspace.getSnapshot())) await untilSnapshot(workspace, isDecided)
  // The words are this person's. Whoever signs in after a sign-in that has ended may be somebody else.
  if (!workspace.getSnapshot().data) return
  const older = keep(input)
  const { conversation, sent, text } = input
  if (sent !== null) await sendEarly(workspace, conversation, sent, joinParagraphs([older, text]))
}

/** Once nothing else is on its way, unless the person has gone on with it. */
async function sendEarly(workspace: WorkspaceController, conversation: string, sent: string, rest: string) {
  const isFree = (snapshot: WorkspaceSnapshot) =>
    showsConversation(snapshot) && !snapshot.pending && snapshot.held === null
  const { text } = workspace.getSnapshot()
  while (!isFree(workspace.getSnapshot())) {
    await untilSnapshot(workspace, isFree)
    // What waits for the same moment comes first.
    await pause(0)
  }
  const { page, conversationId, text: latest } = workspace.getSnapshot()
  if (latest !== text || conversation !== conversationKey(page?.selected_agent?.id ?? '', conversationId)) return
  workspace.send(sent).catch(() => undefined)
  // What cannot be sent stays in the box.
  workspace.writeDraft(conversation, (unsent) => joinParagraphs([unsent, rest]))
}

/** The page's box is still the plain one, since the editor waits for the page to be shown. */
function placeCaret({ text, selection }: EarlyInput): void {
  const field = composerField()
  field?.focus()
  const [start, end] = selection!
  if (!(field instanceof HTMLTextAreaElement) || !field.value.endsWith(text.slice(start))) return
  // In front may stand what the last view did not know.
  const more = field.value.length - text.length
  field.setSelectionRange(start + more, end + more)
}
