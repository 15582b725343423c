import type { ThreadExecution } from '#ui/state/conversation/types.ts'

/** The coding agents that can work in a sandbox. */
export const harnessLabels: Readonly<Record<string, string>> = { codex: 'Codex', claude: 'Claude Code', pi: 'Pi' }

const harnessLabel = (harness: string | undefined) => (harness === undefined ? undefined : harnessLabels[harness])

const joined = (...texts: (string | null | undefined)[]) => texts.filter(Boolean).join(' · ')

export function sandboxExecutionLabel({ repository_name }: ThreadExecution): string {
  return joined('Sandbox', repository_name)
}

export function sandboxExecutionTitle(execution: ThreadExecution): string {
  return joined(sandboxExecutionLabel(execution), harnessLabel(execution.harness))
}

/** Who answers from a sandbox: the model, and in the title also the program that drives it. */
export function sandboxIdentity(
  { harness, model, model_label }: ThreadExecution,
  modelLabel: string | null | undefined,
): { name: string | null; title: string } {
  const name = (harness === 'codex' ? modelLabel : model_label || model) || null
  return { name, title: joined(name, harnessLabel(harness)) }
}

export interface ComputeChoices {
  readonly can_create?: boolean
  readonly sandbox_harnesses?: readonly string[]
  readonly sandbox_repositories?: readonly object[]
  readonly empty_folder_harnesses?: readonly string[]
}

/** What a new sandbox can hold; null when none can be made. */
export function sandboxOffer<Choices extends ComputeChoices>({
  can_create,
  sandbox_harnesses: harnesses = [],
  sandbox_repositories: repositories = [],
  empty_folder_harnesses: emptyFolder = [],
}: Choices) {
  if (!can_create || harnesses.length === 0 || (repositories.length === 0 && emptyFolder.length === 0)) return null
  return { harnesses, repositories: repositories as NonNullable<Choices['sandbox_repositories']>, emptyFolder }
}

export interface DeviceFolders {
  readonly selected_folders?: readonly string[]
  readonly projects?: readonly { readonly path: string }[]
}

function withoutTrailingSlash(path: string): string {
  const short = path.replace(/[\\/]+$/, '')
  return short === '' || /^[a-z]:$/i.test(short) ? path : short
}

/** Folders of a person's computer that a thread may start in. */
export function deviceFolderChoices({ selected_folders = [], projects = [] }: DeviceFolders, limit = 5): string[] {
  const paths = [...selected_folders, ...projects.map(({ path }) => path)].map(withoutTrailingSlash)
  return [...new Set(paths)].slice(0, limit)
}
