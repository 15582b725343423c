const toolLabels: Readonly<Record<string, string>> = {
  read: 'Read file',
  write: 'Write file',
  edit: 'Edit file',
  exec: 'Run command',
  bash: 'Run command',
  shell: 'Run command',
  browser: 'Use browser',
  computer: 'Use computer',
}

const failureTexts: Readonly<Record<string, string>> = {
  'codex-sign-in': 'Sign in to Codex on this computer and retry.',
  'claude-sign-in': 'Sign in to Claude Code on this computer and retry.',
  'quillmar-sign-in': 'Sign in again and reconnect Quillmar inference.',
  'quillmar-credit': 'Add token credit in Quillmar organization billing.',
  'quillmar-rate-limit': 'Quillmar inference is rate limited. Try again in a moment.',
  'direct-key-unavailable':
    'Unlock your system credential store and reopen Desktop, or update the provider key in Agent settings.',
  'direct-auth': 'Check the provider key and model access in Agent settings.',
  'direct-credit': 'Check billing with your inference provider.',
  'direct-rate-limit': 'Inference is rate limited. Try again in a moment.',
  'offline-unreachable': 'The model server on this computer does not answer. Start it and try again.',
  'native-cleanup-unconfirmed': 'Restart Desktop to confirm the native runtime stopped.',
  'native-session-unavailable': 'Close this conversation in its native app and check the project folder, then retry.',
  'codex-thread-busy': 'Wait for the current Codex turn to finish, then try again.',
  'codex-turn-refused': 'Codex declined this turn. Check the selected model and try again.',
  'codex-input-unavailable': 'Could not prepare the Codex turn. Try again.',
  'codex-relay-unavailable': 'Reconnect this computer to resume the linked Codex conversation.',
  'codex-custody-unconfirmed': 'Codex couldn’t confirm the previous turn. Open the conversation in Codex to check it.',
  'output-limit': 'The response reached the Local output limit.',
}

const find = (texts: Readonly<Record<string, string>>, key: string) =>
  Object.hasOwn(texts, key) ? texts[key] : undefined

export const localToolLabel = (name: string): string => find(toolLabels, name.toLowerCase()) ?? name

/** What stands below a turn that did not end well. */
export function turnNotice(status: string, failure: string | undefined): string | undefined {
  if (failure !== undefined) return find(failureTexts, failure)
  if (status === 'failed') return 'The runtime could not complete this turn. Check the runtime settings.'
  return status === 'unknown' ? 'The outcome is unknown. Start a new conversation to continue.' : undefined
}
