import { createContext, use } from 'react'
import type { AgentSummary } from '#ui/state/api/records.ts'
import type { WorkspaceCache } from '#ui/state/cache/types.ts'
import type { InspectorViewKey } from './views.ts'

/** What the views of the side panel stand on. The workspace gives it; it stays the same object while nothing changed. */
export interface PanelHost {
  readonly data: WorkspaceCache
  readonly organizationId: string
  readonly agent: AgentSummary
  /** The conversation that is open beside the panel. */
  readonly conversationId: string
  /** Where a document opens: beside this conversation, for this sign-in. Null while a large screen covers it. */
  readonly documentPlace: string | null
  showView(view: InspectorViewKey): void
  close(): void
  /** Opens the conversation in the centre and gives it the focus. */
  openConversation(conversationId: string, agentId?: string): void
  openLink(url: string): void
  /** Opens a page in the person's own browser, where they are signed in. */
  openOutside(url: string): void
  /** Opens a shell on the agent's computer, beside the conversation. */
  openTerminal(): void
  /** Adds the text to what is written in the composer. */
  tryInComposer(text: string): void
}

const PanelHostContext = createContext<PanelHost | null>(null)

export const PanelHostProvider = PanelHostContext.Provider

/** Null where no agent is selected. */
export const usePossiblePanelHost = (): PanelHost | null => use(PanelHostContext)

export function usePanelHost(): PanelHost {
  const host = usePossiblePanelHost()
  if (!host) throw new Error('The side panel is missing')
  return host
}
