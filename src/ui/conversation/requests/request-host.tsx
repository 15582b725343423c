import type { ReactNode } from 'react'
import type { InteractionResults } from '#shared/records/interaction-response.ts'
import type { ReadableStore } from '#shared/snapshot-store.ts'
import type { LibraryImageSource } from '#ui/state/api/library-link.ts'
import type { WorkspaceCache } from '#ui/state/cache/types.ts'
import type { InteractionStore } from './store/types.ts'

/** What the pane of a conversation does for its requests. It stays the same for as long as the pane is there. */
export interface RequestHost {
  /** Null until the code behind it is there. */
  readonly store: ReadableStore<InteractionStore | null>
  /** Gets the address of a sign-in page and opens it, if the same person is still signed in. */
  authorizeConnection(getAddress: () => Promise<string | null>): Promise<void>
  /** Takes the person to where they write to the agent. */
  readonly writeMessage?: (() => void) | undefined
  /** Keeps what the person has begun to answer, beyond the window. */
  readonly data?: Pick<WorkspaceCache, 'unfinished'>
  readonly renderOstrelRun?: (
    run: InteractionResults['ostrel_run'],
    onOpenLink: RequestSlotProps['onOpenLink'],
  ) => ReactNode
}

export interface RequestSlotProps {
  /** Without one, the request can only be read about. */
  host: RequestHost | null
  requestId: string
  summary: string
  isHistorical?: boolean | undefined
  onOpenLink?: ((url: string) => void) | undefined
  library?: LibraryImageSource | undefined
}

export function RequestSummary({ text }: { text: string }) {
  return (
    <p className="rounded-xl border border-line bg-raised px-4 py-3 text-ui-compact font-medium text-pretty wrap-anywhere">
      {text}
    </p>
  )
}
