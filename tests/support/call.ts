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
      const { quillmar } = globalThis as unknown as { quillmar: object }
      // A name with a point is that of a member's member.
      const member = operation.split('.').reduce((found, name) => (found as Record<string, object>)[name]!, quillmar)
      try {
        return (await (member as (...all: unknown[]) => Promise<unknown>)(...values)) as never
      } catch (error) {
        const { message, kind } = error as Error & { kind: string }
        return { failed: message, kind } as never
      }
    },
    [name, args as readonly unknown[]] as const,
  )
}
