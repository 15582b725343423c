import type { DesktopBridge } from '#bridge/operations.ts'
import type { LocalHostInput, LocalHostMethod } from '#shared/local-agents/methods.ts'
import type { Reader } from '#shared/readers.ts'

/** Where the requests of one kind of conversation go: to the Local agents' host, or to that of a cloud agent's Codex. */
export interface LocalAgentClient {
  request(method: LocalHostMethod, input?: unknown): Promise<unknown>
}

/** Asks, and reads the answer as something from outside. */
export async function ask<Method extends LocalHostMethod, Answer>(
  client: LocalAgentClient,
  method: Method,
  input: LocalHostInput<Method>,
  read: Reader<Answer>,
): Promise<Answer> {
  const answer = read(await client.request(method, input))
  if (answer === undefined) throw new Error('The Local agents gave an answer that this version cannot read')
  return answer
}

/** For requests whose answer says nothing. */
export async function tell<Method extends LocalHostMethod>(
  client: LocalAgentClient,
  method: Method,
  input: LocalHostInput<Method>,
): Promise<void> {
  await client.request(method, input)
}

export type LocalFileAccess = Partial<
  Pick<DesktopBridge, 'attachLocalAgentFiles' | 'importLocalAgentFile' | 'previewLocalAgentFile' | 'saveLocalAgentFile'>
>
