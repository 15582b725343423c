import { filledText, flag, listOf, number, or, orFalse, recordOf, text } from '#shared/readers.ts'
import { teamMember } from './record-readers.ts'
import type { TeamMember } from './records.ts'

/** An account of the owner that a private agent uses. */
export interface ReviewedAccount {
  readonly id: string
  readonly generation: number
  readonly name: string
  readonly toolkit: string
  readonly keepable_on_share: boolean
  readonly sharing_status?: string
}

/** What has to be decided before an agent is shared. */
export interface SharingReview {
  readonly accounts: readonly ReviewedAccount[]
  readonly team_accounts_only: boolean
}

export const sharingReview = recordOf<SharingReview>(
  {
    accounts: listOf(
      recordOf<ReviewedAccount>(
        { id: filledText, generation: or(number, 0), name: text, toolkit: text, keepable_on_share: orFalse },
        { sharing_status: text },
      ),
    ),
    team_accounts_only: orFalse,
  },
  {},
)

export interface ManagerChoices {
  readonly items: readonly TeamMember[]
  readonly has_more: boolean
}

export const managerChoices = recordOf<ManagerChoices>({ items: listOf(teamMember), has_more: orFalse }, {})

/** Something that an agent may do in an app without asking. */
export interface WritePermission {
  readonly id: string
  readonly tool: string
  readonly account: string
  readonly in_effect?: boolean
  readonly granted_by?: string
}

export const writePermissions = recordOf<{ readonly items: readonly WritePermission[] }>(
  {
    items: listOf(
      recordOf<WritePermission>(
        { id: filledText, tool: text, account: or(text, '') },
        { in_effect: flag, granted_by: text },
      ),
    ),
  },
  {},
)
