import { codingToolName } from '#ui/base/common/coding-tools.ts'
import type { ThreadExecution } from '#ui/state/conversation/types.ts'

export const joined = (...texts: readonly (string | null | undefined)[]): string => texts.filter(Boolean).join(' · ')

export const computerName = (name: string | null | undefined): string => name || 'Computer'

/** Where a thread runs. A thread that is named after its computer does not say the name twice. */
export function executionLabel(execution: ThreadExecution, threadTitle?: string | null): string {
  const { kind, repository_name: repository, device_name: device, path } = execution
  if (kind === 'sandbox') return joined('Sandbox', repository)
  return device && device === threadTitle && path ? path : joined(computerName(device), path)
}

export interface ExecutionMark {
  readonly isSandbox: boolean
  readonly label: string
  readonly title: string
}

/** For the chip in a composer. Null for threads that run on the agent's own computer. */
export function executionMark(execution: ThreadExecution | null | undefined): ExecutionMark | null {
  if (execution?.kind === 'sandbox') {
    const label = executionLabel(execution)
    return { isSandbox: true, label, title: joined(label, codingToolName(execution.harness)) }
  }
  if (execution?.kind !== 'device_folder') return null
  const label = computerName(execution.device_name)
  return { isSandbox: false, label, title: joined(label, execution.path) }
}
