import { codingToolName } from '#ui/base/common/coding-tools.ts'
import type { ThreadExecution } from '#ui/state/conversation/types.ts'

const joined = (...texts: (string | null | undefined)[]) => texts.filter(Boolean).join(' · ')

/** Who answers from a sandbox: the model, and in the title also the program that drives it. */
export function sandboxIdentity(
  { harness, model, model_label }: ThreadExecution,
  modelLabel: string | null | undefined,
): { name: string | null; title: string } {
  const name = (harness === 'codex' ? modelLabel : model_label || model) || null
  return { name, title: joined(name, codingToolName(harness)) }
}
