const toolLabels: Readonly<Record<string, string>> = {
  list: 'List files',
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
  'quillmar-model': 'Quillmar no longer offers this model. Choose another one in Agent settings.',
  'quillmar-credit': 'Add token credit in Quillmar organization billing.',
  'quillmar-rate-limit': 'Quillmar inference is rate limited. Try again in a moment.',
  'quillmar-server': 'Quillmar inference has a problem. Try again later.',
  'quillmar-unreachable': 'Quillmar inference does not answer. Check your internet connection and try again.',
  'direct-key-unavailable':
    'Unlock your system credential store and reopen Desktop, or update the provider key in Agent settings.',
  'direct-auth': 'Check the provider key and model access in Agent settings.',
  'direct-model': 'Your inference provider does not know this model or address. Check both in Agent settings.',
  'direct-credit': 'Check billing with your inference provider.',
  'direct-rate-limit': 'Inference is rate limited. Try again in a moment.',
  'direct-server': 'Your inference provider has a problem. Try again later.',
  'direct-unreachable':
    'Your inference provider does not answer. Check your internet connection, and its address in Agent settings.',
  'offline-auth': 'The model server on this computer asks for a key. Start it without one and try again.',
  'offline-model':
    'The model server on this computer does not know this model or address. Check both in Agent settings.',
  'offline-rate-limit': 'The model server on this computer is busy. Try again in a moment.',
  'offline-server': 'The model server on this computer has a problem. Restart it and try again.',
  'offline-unreachable': 'The model server on this computer does not answer. Start it and try again.',
  'inference-disconnected': 'This inference connection is disconnected. Choose another one in Agent settings.',
  'native-cleanup-unconfirmed': 'Restart Desktop to confirm the native runtime stopped.',
  'native-session-unavailable': 'Close this conversation in its native app and check the project folder, then retry.',
  'codex-thread-busy': 'Wait for the current Codex turn to finish, then try again.',
  'codex-turn-refused': 'Codex declined this turn. Check the selected model and try again.',
  'codex-input-unavailable': 'Could not prepare the Codex turn. Try again.',
  'codex-relay-unavailable': 'Reconnect this computer to resume the linked Codex conversation.',
  'codex-custody-unconfirmed': 'Codex couldn’t confirm the previous turn. Open the conversation in Codex to check it.',
  'output-limit': 'The response reached the Local output limit.',
}

const statusTexts: Readonly<Record<string, string>> = {
  failed: 'The runtime could not complete this turn. Check the runtime settings.',
  unknown: 'The outcome is unknown. Start a new conversation to continue.',
}

const find = (texts: Readonly<Record<string, string>>, key: string) =>
  Object.hasOwn(texts, key) ? texts[key] : undefined

export const localToolLabel = (name: string): string => find(toolLabels, name.toLowerCase()) ?? name

const connectionKept = 'This conversation keeps its old connection. New conversations use the one in Agent settings.'

/** What stands below a turn that did not end well. `isOutdated`: the agent's settings hold another connection by now. */
export function turnNotice(status: string, failure: string | undefined, isOutdated = false): string | undefined {
  const notice = failure === undefined ? find(statusTexts, status) : find(failureTexts, failure)
  // Another model has its limits too.
  const mayHelp = isOutdated && status === 'failed' && failure !== 'output-limit'
  return notice && mayHelp ? `${notice} ${connectionKept}` : notice
}
