export interface SessionCredentials {
  readonly token: string
  readonly userId: string
  readonly organizationId: string | null
}

/** One person's sign-in to one organization. Who works for it keeps it, and asks its signal after each wait. */
export interface SignIn extends SessionCredentials {
  /** Aborts in the moment in which another sign-in, or none, takes its place. */
  readonly signal: AbortSignal
}

/** Read once, at the moment of acting. */
export type ReadCredentials = () => SignIn | null

/** Holds one sign-in at a time. */
export function createSignInHolder() {
  let held: SignIn | null = null
  let ending = new AbortController()
  return {
    read: () => held,
    replace(next: SessionCredentials | null): void {
      const old = ending
      ending = new AbortController()
      held = next && { ...next, signal: ending.signal }
      old.abort(new Error('The session changed'))
    },
  }
}

export function bearer({ token }: Pick<SessionCredentials, 'token'>): { Authorization: string } {
  return { Authorization: `Bearer ${token}` }
}
