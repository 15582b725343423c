import type { JsonObject } from '#shared/checks.ts'
import { present, object, recordOf, text } from '#shared/readers.ts'

/** One thing that an agent wants a browser on this computer to do. */
export interface BrowserOperation {
  readonly id: string
  readonly command: string
  readonly arguments: JsonObject
  readonly agent: { readonly id: string; readonly name: string }
  readonly conversation_id: string
  /** How far agents may use the person's own browser; the service says it anew with each operation. */
  readonly user_browser_access?: NonNullable<unknown>
}

export interface ClaimedBrowserOperation extends BrowserOperation {
  readonly claim_token: string
}

export const browserOperationIdPattern = /^device_browser_operation_[A-Za-z0-9_-]{1,160}$/
const claimTokenPattern = /^[A-Za-z0-9_-]{43}$/

const claimed = recordOf<ClaimedBrowserOperation>(
  {
    id: text,
    claim_token: (value) => (claimTokenPattern.test(text(value) ?? '') ? (value as string) : undefined),
    command: text,
    arguments: object,
    agent: recordOf<BrowserOperation['agent']>({ id: text, name: text }, {}),
    conversation_id: text,
  },
  { user_browser_access: present },
)

export function readClaimedOperation(answer: unknown, id: string): ClaimedBrowserOperation | undefined {
  const operation = claimed(answer)
  return operation?.id === id ? operation : undefined
}
