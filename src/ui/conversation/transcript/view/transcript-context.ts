import { createContext, isValidElement, type ReactNode, use, useLayoutEffect, useMemo, useRef, useState } from 'react'
import type { InteractionPart, WorkflowProposalPart, WorkflowRunPart } from '#shared/records/message-part.ts'
import type { ReadableStore, SnapshotStore } from '#shared/snapshot-store.ts'
import { keepIfSame } from '#ui/state/conversation/lists.ts'
import type { PresentedMessage } from '#ui/state/conversation/types.ts'
import type { FetchMessageImage } from '../../images/attachments.tsx'
import type { LibraryImageSource } from '#ui/state/api/library-link.ts'
import type { PullRequestDetails } from '../../markdown/links.ts'
import type { Viewer } from '../model/senders.ts'
import type { FollowEnd } from '../scroller/follow-end.ts'
import type { OpenThread } from '../../markdown/link-clicks.ts'
import type { PreviewCache } from '../sources/preview-cache.ts'

/** Who answers. */
export interface AgentIdentity {
  readonly name: string
  /** 28 px wide. */
  readonly avatar: ReactNode
  readonly title?: string | undefined
}

/** The messages as they are now, while those of the transcript may lack the newest text of one that streams. */
export interface LiveMessages extends Pick<ReadableStore<unknown>, 'subscribe'> {
  getSnapshot(): { readonly messages: readonly PresentedMessage[] }
}

/** A request of the agent, and what its card may use of the transcript. */
export interface RequestPlace extends Pick<RowOptions, 'onOpenLink' | 'libraryImages'> {
  readonly part: InteractionPart
  /** It was asked in an earlier conversation, and can only be read. */
  readonly isHistorical?: boolean
}

/** What the host lets the rows use. */
export interface RowOptions {
  live?: LiveMessages | undefined
  onOpenLink?: ((url: string) => void) | undefined
  onOpenThread?: OpenThread | undefined
  fetchImage?: FetchMessageImage | undefined
  libraryImages?: LibraryImageSource | undefined
  pullRequests?: ((url: string) => PullRequestDetails | null | undefined) | undefined
  allowRemoteImages?: boolean | undefined
  viewer?: Viewer | null | undefined
  agent?: AgentIdentity | null | undefined
  /** What those who listen hear as the one who answers, where no agent is shown. */
  speaker?: string | undefined
  /** The address of an app's logo, if there is one. */
  appLogoSource?: ((toolkit: string) => string | null | undefined) | undefined
  /** Draws what the agent asks. All rows render again when it changes. */
  renderRequest?: ((place: RequestPlace) => ReactNode) | undefined
  renderWorkflowRun?: ((part: WorkflowRunPart) => ReactNode) | undefined
  renderWorkflowProposal?: ((part: WorkflowProposalPart) => ReactNode) | undefined
  /** More views of what a message carries. */
  renderAttachments?: ((message: PresentedMessage) => ReactNode) | undefined
  /** Stands below the first row of a message. */
  renderMessageNotice?: ((message: PresentedMessage) => ReactNode) | undefined
  /** The request or the run that the reader came for, as soon as it is known. */
  sought?: ReadableStore<string | null> | undefined
  /** Gets its place when it is in view, or none when the reader goes on without it. */
  onSought?: ((place?: HTMLElement) => void) | undefined
}

export interface RowContext extends RowOptions {
  readonly followEnd: FollowEnd
  readonly previews: PreviewCache | null
  /** The calls of the tool groups that are open. */
  readonly expandedTools: SnapshotStore<ReadonlySet<string>>
}

export const TranscriptContext = createContext<RowContext | null>(null)

export function useTranscript(): RowContext {
  const context = use(TranscriptContext)
  if (!context) throw new Error('A row stands outside of a transcript')
  return context
}

/** The same function for as long as the host gives one, so that a new closure does not concern any row. */
function useStableCallback<Arguments extends unknown[]>(
  callback: ((...values: Arguments) => void) | undefined,
): ((...values: Arguments) => void) | undefined {
  const latest = useRef(callback)
  useLayoutEffect(() => {
    latest.current = callback
  })
  const isGiven = callback !== undefined
  return useMemo(() => (isGiven ? (...values: Arguments) => latest.current?.(...values) : undefined), [isGiven])
}

function isSameNode(before: ReactNode, after: ReactNode): boolean {
  if (!isValidElement<object>(before) || !isValidElement<object>(after)) return Object.is(before, after)
  return (
    before.type === after.type && before.key === after.key && keepIfSame(before.props, after.props) === before.props
  )
}

/** An avatar is an element, made anew by each render of the host. */
function isSameIdentity(before: AgentIdentity | null | undefined, after: AgentIdentity | null | undefined): boolean {
  if (!before || !after) return before === after
  return before.name === after.name && before.title === after.title && isSameNode(before.avatar, after.avatar)
}

/** Gives the earlier context for as long as a new one says the same. */
function createContextKeeper(): (next: RowContext) => RowContext {
  let kept: RowContext | null = null
  return (next) => {
    const agent = kept && isSameIdentity(kept.agent, next.agent) ? kept.agent : next.agent
    const viewer = next.viewer && keepIfSame(kept?.viewer, next.viewer)
    kept = keepIfSame(kept, { ...next, agent, viewer })
    return kept
  }
}

/** Hosts render for each piece of streamed text. The rows read this value, so it changes only when it says more. */
export function useRowContext(value: RowContext): RowContext {
  const [keep] = useState(createContextKeeper)
  const onOpenLink = useStableCallback(value.onOpenLink)
  const onOpenThread = useStableCallback(value.onOpenThread)
  return keep({ ...value, onOpenLink, onOpenThread })
}
