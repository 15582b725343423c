import { createContext, use } from 'react'
import type { LibraryImageSource } from '#ui/state/api/library-link.ts'
import type { LoadCard } from './card/card-poller.ts'
import type { Triage } from './use-attention.ts'

/** What the pieces of the screen share. It stays the same for as long as the screen is open. */
export interface MissionAccess {
  readonly triage: Triage
  readonly loadCard: LoadCard
  readonly libraryOf: (agentId: string) => LibraryImageSource
  readonly openLink: (url: string) => void
}

const MissionContext = createContext<MissionAccess | null>(null)

export const MissionProvider = MissionContext.Provider

export function useMission(): MissionAccess {
  const access = use(MissionContext)
  if (!access) throw new Error('Mission Control is missing')
  return access
}
