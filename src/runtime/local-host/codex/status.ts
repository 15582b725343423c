import type { JsonObject } from '#shared/checks.ts'
import type { LocalRuntimeStatus } from '#shared/local-agents/records.ts'
import { filledText, object } from '#shared/readers.ts'
import type { PersonPrograms } from '../native/person-environment.ts'
import { type CodexConnection, joinRunningCodex, startCodex } from './connection.ts'
import { readPages } from './threads.ts'

export const isSignedOut = ({ requiresOpenaiAuth, account }: JsonObject): boolean =>
  requiresOpenaiAuth === true && !object(account)

const without = (status: LocalRuntimeStatus['status']): LocalRuntimeStatus => ({ status, models: [] })

async function askForModels(codex: CodexConnection): Promise<LocalRuntimeStatus> {
  if (isSignedOut(await codex.call('account/read'))) return without('sign-in-required')
  const models: { id: string; name: string }[] = []
  for await (const page of readPages(codex, 'model/list', {})) {
    for (const model of page) {
      const id = filledText(model.id)
      if (id) models.push({ id, name: filledText(model.displayName) ?? id })
    }
  }
  return { status: 'ready', models }
}

/** Whether Codex can work here. Asked of a new process, since a running one does not notice a sign-in. */
export async function readCodexStatus(
  programs: PersonPrograms,
  appServer: 'running' | undefined,
): Promise<LocalRuntimeStatus> {
  const program = await programs.find('codex', { isFresh: true })
  if (!program && !appServer) return without('missing')
  try {
    const codex = await (appServer ? joinRunningCodex(await programs.environment()) : startCodex(program!))
    try {
      return await askForModels(codex)
    } finally {
      await codex.close()
    }
  } catch {
    return without('unavailable')
  }
}
