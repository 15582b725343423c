import { constants } from 'node:fs'
import { copyFile, writeFile } from 'node:fs/promises'
import type { LocalAgentOperations, LocalFileChoice } from '#bridge/local-agents.ts'
import type { Dialogs } from '#platform/contract.ts'
import { isIdText } from '#shared/checks.ts'
import type { LocalHostRequester } from '#shared/local-agents/methods.ts'
import type { LocalAsset } from '#shared/local-agents/records.ts'
import { readAttachmentPreview, withImportedFile } from './attachment.ts'

/** Whose files these are. A dialog may stay open for long, so it is asked again after each wait. */
export interface FileScope {
  readonly host: LocalHostRequester
  assertCurrent(): void
}

export interface FileServicesOptions {
  readonly dialogs: Dialogs
  /** Of the page's request; with a scope the host of a cloud agent's conversations. Throws when nobody may ask. */
  scopeOf(scope?: unknown): FileScope
}

const mostFiles = 8

type Handlers = {
  readonly [
    Name in
      | 'browseLocalAgentFolder'
      | 'editLocalMcpConfiguration'
      | 'attachLocalAgentFiles'
      | 'importLocalAgentFile'
      | 'previewLocalAgentFile'
      | 'saveLocalAgentFile'
      | 'exportLocalAgent'
  ]: (...args: readonly unknown[]) => Promise<ReturnType<LocalAgentOperations[Name]>>
}

/** Nothing of the person's is ever overwritten, whatever the dialog has asked. */
async function writeNewFile(write: () => Promise<void>): Promise<true> {
  try {
    await write()
    return true
  } catch (error) {
    const isTaken = (error as NodeJS.ErrnoException).code === 'EEXIST'
    const failure = isTaken
      ? 'A file with this name is there already. Choose another name.'
      : 'The file could not be saved there. Choose another place.'
    throw new Error(failure, { cause: error })
  }
}

const textOf = (error: unknown) => (error instanceof Error ? error.message : String(error))

function checkId(id: unknown, failure: string): string {
  if (!isIdText(id)) throw new Error(failure)
  return id
}

/** Moves files between the person's disk and the hosts, which the page cannot do itself. */
export function createFileServices({ dialogs, scopeOf }: FileServicesOptions): Handlers {
  async function importAll({ host, assertCurrent }: FileScope, paths: readonly string[]): Promise<LocalFileChoice> {
    const files: LocalAsset[] = []
    const failures: string[] = []
    for (const path of paths) {
      assertCurrent()
      try {
        files.push(await host.request('importAsset', { path }))
      } catch (error) {
        failures.push(textOf(error))
      }
    }
    assertCurrent()
    return { files, ...(failures[0] !== undefined && { error: failures[0] }) }
  }

  const pathOf = ({ host }: FileScope, id: unknown) =>
    host.request('assetPath', { assetId: checkId(id, 'This attachment is unavailable') })

  return {
    async browseLocalAgentFolder() {
      const { assertCurrent } = scopeOf()
      const folder = await dialogs.chooseFolder({ title: 'Choose a project folder' })
      assertCurrent()
      return folder
    },
    async editLocalMcpConfiguration(action) {
      const scope = scopeOf()
      if (action === 'remove') return scope.host.request('saveMcpConfiguration', { path: null })
      if (action !== 'choose') throw new Error('Choose or remove an MCP configuration')
      const chosen = await dialogs.chooseFiles({
        title: 'Choose an MCP configuration',
        only: { name: 'JSON', endings: ['json'] },
      })
      scope.assertCurrent()
      const path = chosen?.[0]
      return path === undefined ? undefined : scope.host.request('saveMcpConfiguration', { path })
    },
    async attachLocalAgentFiles(remaining, scopeGiven) {
      const scope = scopeOf(scopeGiven)
      const room = Number.isInteger(remaining) ? (remaining as number) : 0
      if (room < 1 || room > mostFiles) throw new Error('Attach up to eight files')
      const chosen = await dialogs.chooseFiles({ title: 'Attach files', multiple: true })
      scope.assertCurrent()
      if (!chosen) return { files: [] }
      if (chosen.length > room) throw new Error(`Choose up to ${room} more ${room === 1 ? 'file' : 'files'}`)
      return importAll(scope, chosen)
    },
    importLocalAgentFile: async (file, scopeGiven) => {
      const scope = scopeOf(scopeGiven)
      return withImportedFile(file, async (path) => {
        scope.assertCurrent()
        const asset = await scope.host.request('importAsset', { path })
        scope.assertCurrent()
        return asset
      })
    },
    async previewLocalAgentFile(id, scopeGiven) {
      const scope = scopeOf(scopeGiven)
      const file = await pathOf(scope, id)
      scope.assertCurrent()
      const preview = await readAttachmentPreview(file)
      scope.assertCurrent()
      return preview
    },
    async saveLocalAgentFile(id, scopeGiven) {
      const scope = scopeOf(scopeGiven)
      const { path, name } = await pathOf(scope, id)
      scope.assertCurrent()
      const target = await dialogs.chooseSavePath({ title: 'Save file', defaultName: name })
      scope.assertCurrent()
      if (target === null) return false
      return writeNewFile(() => copyFile(path, target, constants.COPYFILE_EXCL))
    },
    async exportLocalAgent(id) {
      const scope = scopeOf()
      const agentId = checkId(id, 'This agent is unavailable')
      const exported = await scope.host.request('exportAgent', { agentId })
      scope.assertCurrent()
      const target = await dialogs.chooseSavePath({ title: 'Export agent', defaultName: 'local-agent.json' })
      scope.assertCurrent()
      if (target === null) return false
      return writeNewFile(() =>
        writeFile(target, `${JSON.stringify(exported, null, 2)}\n`, { flag: 'wx', mode: 0o600, flush: true }),
      )
    },
  }
}
