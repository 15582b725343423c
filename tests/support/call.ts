import type { Page } from 'playwright-core'
import type { BridgeOperations, OperationName } from '#bridge/operations.ts'

export interface Failure {
  readonly failed: string
  readonly kind: string
}

/** Calls the page's own bridge; a rejection comes back as its message and kind. */
export function call<Name extends OperationName>(
  { page }: { readonly page: Page },
  name: Name,
  ...args: Parameters<BridgeOperations[Name]>
): Promise<ReturnType<BridgeOperations[Name]> | Failure> {
  return page.evaluate(
    async ([operation, values]) => {
      const bridge = (globalThis as unknown as { quillmar: Record<string, (...all: unknown[]) => Promise<unknown>> })
        .quillmar
      try {
        return (await bridge[operation]!(...values)) as never
      } catch (error) {
        const { message, kind } = error as Error & { kind: string }
        return { failed: message, kind } as never
      }
    },
    [name, args as readonly unknown[]] as const,
  )
}
