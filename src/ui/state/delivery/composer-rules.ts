import type { Speed } from './types.ts'

/** A personal plan has no speeds. */
export function effectiveSpeed(
  speed: Speed | null | undefined,
  defaultModel: { readonly billing?: string } | null | undefined,
): Speed | undefined {
  return defaultModel?.billing === 'subscription' ? undefined : (speed ?? 'regular')
}

export function isUsageCommand(text: string, attachments: readonly unknown[] = []): boolean {
  return attachments.length === 0 && text.trim().toLowerCase() === '/usage'
}
