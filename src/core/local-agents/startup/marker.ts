import { access } from 'node:fs/promises'
import { join } from 'node:path'
import { isMissing } from '#machine/private-files.ts'

export const startupMarker = (userData: string): string => join(userData, 'local-agents', 'start-at-login')

/** The person wants the Local agents to work from login on. */
export const isLocalStartupEnabled = (userData: string): Promise<boolean> =>
  access(startupMarker(userData)).then(
    () => true,
    (error: unknown) => {
      if (isMissing(error)) return false
      throw error
    },
  )
