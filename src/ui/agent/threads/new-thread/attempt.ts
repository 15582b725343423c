import type { JsonObject } from '#shared/checks.ts'
import { filledText, object, oneOf, orNull, recordOf } from '#shared/readers.ts'
import type { FirstMessage } from '#ui/state/cache/types.ts'
import type { NewThreadRequest } from '../places/choose-place.ts'

/** What became of the first message, when it did not simply arrive. */
export type FirstInput = Pick<FirstMessage, 'status' | 'requesterMembershipId'> & { readonly key?: string }

/** A thread that is being created. It is kept on disk until the thread is open, so that there is only ever one. */
export interface ThreadAttempt {
  /** The same for every try. */
  readonly key: string
  readonly body: NewThreadRequest
  /** Null until the service has created it. */
  readonly createdId: string | null
  readonly first: FirstInput | null
}

const firstInput = recordOf<FirstInput>(
  { status: oneOf('waiting', 'refused') },
  { key: filledText, requesterMembershipId: filledText },
)

const request = recordOf<NewThreadRequest>(
  { message: filledText },
  {
    parent_conversation_id: filledText,
    inherit_context: oneOfFalse,
    requester_membership_id: filledText,
    execution: (value) => object(value) as Record<string, string> | undefined,
  },
)

function oneOfFalse(value: unknown): false | undefined {
  return value === false ? false : undefined
}

const attempt = recordOf<ThreadAttempt>(
  { key: filledText, body: request, createdId: orNull(filledText), first: orNull(firstInput) },
  {},
)

export const readAttempt = (stored: JsonObject | null): ThreadAttempt | null => attempt(stored) ?? null
