import type { Clock } from '#shared/clock.ts'
import type { BrowserOperation } from '../operations/claimed-operation.ts'
import type { CdpClient } from './devtools-client.ts'
import type { UserBrowserConfirmRequest } from './questions.ts'
import type { SharedTab, SharedTabs } from './shared-tabs.ts'

export interface BrowserConnection {
  /** The product, such as "Google Chrome". */
  readonly name: string
  readonly endpoint: string
  readonly cdp: CdpClient
}

/** The person's browser while agents may use it. Consent to share a tab lives as long as this. */
export interface OpenBrowser extends BrowserConnection {
  readonly tabs: SharedTabs
  /** Aborted when agents lose it. */
  readonly signal: AbortSignal
}

export interface CommandWork {
  readonly browser: OpenBrowser
  readonly operation: BrowserOperation
  /** Every tab that is not stopped, or only those that the person shared. */
  readonly access: 'agent_tabs' | 'all_tabs'
  /** False also when it is `over` before they have answered. */
  ask(request: UserBrowserConfirmRequest, over: AbortSignal): Promise<boolean>
  notify(text: string): void
  readonly loadTimeoutMs: number
  readonly clock: Clock
}

/** A command that works on one tab, which the agent may use. */
export interface TabWork extends CommandWork {
  readonly tab: SharedTab
  /** What agents are told of the tab. */
  info(): Promise<{ readonly tab_id: string; readonly url: string; readonly title: string }>
  /** The same once the page has loaded. */
  loaded(limitMs?: number): Promise<object>
  /** Throws unless the agent may still use the tab. Whoever has waited for the person asks it. */
  assertAllowed(): Promise<void>
}
