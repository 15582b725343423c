import type { BridgeEvents, EventName } from '#bridge/operations.ts'
import type { Page } from '#platform/contract.ts'

export function sendPageEvent<Name extends EventName>(
  page: Pick<Page, 'send'>,
  name: Name,
  payload: BridgeEvents[Name],
): void {
  page.send(name, payload)
}
