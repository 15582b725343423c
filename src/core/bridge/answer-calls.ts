import type { OptionalOperations, WindowOperations } from '#bridge/operations.ts'
import { type FailureKind, failureKind } from '#bridge/wire.ts'
import type { Page, PageCaller } from '#platform/contract.ts'
import type { BridgeHandler } from '../neighbours.ts'
import { SpokenFailure } from '../spoken-failure.ts'

export type WindowHandlers = Readonly<Record<keyof WindowOperations, BridgeHandler>>
export type BridgeHandlers = WindowHandlers & { readonly [Name in keyof OptionalOperations]?: BridgeHandler }

function assertTrustedSender(caller: PageCaller, page: Page): void {
  const isOwnPage = caller.pageId === page.id && caller.isMainFrame && caller.frameAddress === page.address
  if (!isOwnPage) throw new Error('Untrusted desktop request')
}

/** What a broken connection says of itself means nothing to a person. */
const connectionFailures: Partial<Record<FailureKind, string>> = {
  network: 'Could not reach Quillmar. Check your network connection and try again.',
  timeout: 'Quillmar’s answer timed out. Try again.',
}

/** Answers the calls of the main window's own page, and of nobody else. */
export function answerCalls(page: Page, handlers: BridgeHandlers): void {
  const byName = new Map<string, BridgeHandler>(Object.entries(handlers))
  page.handleCalls(async ({ operation, arguments: args, caller }) => {
    try {
      assertTrustedSender(caller, page)
      const handler = byName.get(operation)
      if (!handler) throw new Error('Untrusted desktop request')
      return (await handler(caller, ...args)) ?? null
    } catch (error) {
      const kind = failureKind(error)
      const own = error instanceof Error ? error.message : String(error)
      const message = error instanceof SpokenFailure ? own : (connectionFailures[kind] ?? own)
      throw Object.assign(new Error(message), { kind })
    }
  })
}
