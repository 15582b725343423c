export interface SessionCredentials {
  readonly token: string
  readonly userId: string
  readonly organizationId: string | null
}

/** Read at the moment of acting; the token compared after each wait tells whether the session is still the same. */
export type ReadCredentials = () => SessionCredentials | null

export function bearer({ token }: Pick<SessionCredentials, 'token'>): { Authorization: string } {
  return { Authorization: `Bearer ${token}` }
}
