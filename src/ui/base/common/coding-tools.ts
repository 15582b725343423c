/**
 * The coding agents that Quillmar works with, by the keys that the service uses. One of them goes by two: `pi` where
 * threads run, `mivet` on a person's computer.
 */
export const codingToolNames: Readonly<Record<string, string>> = {
  codex: 'Codex',
  claude: 'Claude Code',
  pi: 'Pi',
  mivet: 'Mivet',
}

/** Undefined for a tool that nobody knows. */
export const codingToolName = (key: string | null | undefined): string | undefined =>
  key && Object.hasOwn(codingToolNames, key) ? codingToolNames[key] : undefined
