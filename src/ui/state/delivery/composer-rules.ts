import type { Speed } from './types.ts'

/** A personal plan has no speeds. */
export function effectiveSpeed(
  speed: Speed | null | undefined,
  defaultModel: { readonly billing?: string } | null | undefined,
): Speed | undefined {
  return defaultModel?.billing === 'subscription' ? undefined : (speed ?? 'regular')
}

const isCommand =
  (command: string) =>
  (text: string, attachments: readonly unknown[] = []): boolean =>
    attachments.length === 0 && text.trim().toLowerCase() === command

export const isUsageCommand = isCommand('/usage')
export const isStopCommand = isCommand('/stop')
