import type { ConversationTarget, NavigationTarget } from '#bridge/records.ts'
import type { ReadCredentials, SignIn } from '../service/credentials.ts'
import { parseAgentLink } from './agent-link.ts'

interface NavigationCollaborators {
  readonly scheme: string
  readonly credentials: ReadCredentials
  changed(target: NavigationTarget): void
}

export interface NavigationController {
  /** True when the link names a conversation. */
  open(link: string): boolean
  acknowledge(revision: number): void
  /** `announce` tells the page of the new session, before a link that waited for it goes out. */
  sessionChanged(announce?: () => void): void
  /** Rises with every sign-in and sign-out, so that work of an older session can be dropped. */
  readonly generation: number
  getSnapshot(): NavigationTarget | null
}

const otherOrganization =
  'This link belongs to another organization. Sign out and sign in with that organization to open it.'

/** Keeps the latest link until the page has taken it. */
export function createNavigationController(collaborators: NavigationCollaborators): NavigationController {
  const { scheme, credentials, changed } = collaborators
  const organizationId = () => credentials()?.organizationId ?? null
  let revision = 0
  let generation = 0
  let lastSession: SignIn | null = null
  let pending: ConversationTarget | null = null
  let delivered: { readonly snapshot: NavigationTarget; readonly organizationId: string } | null = null

  function deliver(): void {
    const current = organizationId()
    if (!pending || !current) return
    const destination = pending.organizationId === current ? { target: pending } : { error: otherOrganization }
    const snapshot = { revision, sessionGeneration: generation, ...destination }
    pending = null
    delivered = { snapshot, organizationId: current }
    changed(snapshot)
  }

  return {
    open(link) {
      const target = parseAgentLink(link, scheme)
      if (!target) return false
      revision++
      pending = target
      delivered = null
      deliver()
      return true
    },
    acknowledge(taken) {
      if (delivered?.snapshot.revision === taken) delivered = null
    },
    sessionChanged(announce) {
      const session = credentials()
      if (session !== lastSession) {
        lastSession = session
        generation++
        delivered = null
      }
      announce?.()
      deliver()
    },
    get generation() {
      return generation
    },
    getSnapshot() {
      deliver()
      return delivered && delivered.organizationId === organizationId() ? delivered.snapshot : null
    },
  }
}
