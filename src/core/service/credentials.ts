export interface SessionCredentials {
  readonly token: string
  readonly userId: string
  readonly organizationId: string | null
}

/** Read at the moment of acting; the token compared after each wait tells whether the session is still the same. */
export type ReadCredentials = () => SessionCredentials | null

/** For whoever has waited. Two readings without a sign-in are the same too. */
export const isSameSession = (one: SessionCredentials | null, other: SessionCredentials | null): boolean =>
  one?.token === other?.token && one?.userId === other?.userId && one?.organizationId === other?.organizationId

export function bearer({ token }: Pick<SessionCredentials, 'token'>): { Authorization: string } {
  return { Authorization: `Bearer ${token}` }
}
