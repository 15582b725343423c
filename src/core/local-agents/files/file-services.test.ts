import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { Dialogs } from '#platform/contract.ts'
import type { LocalHostRequester } from '#shared/local-agents/methods.ts'
import { makeTemporaryFolder } from '../../testing/temporary-folder.ts'
import { createFileServices } from './file-services.ts'

test('a file of the person is never overwritten', async () => {
  const folder = await makeTemporaryFolder()
  const [path, target] = [join(folder, 'reply'), join(folder, 'taxes')]
  await writeFile(path, 'new')
  await writeFile(target, 'old')
  const host = { request: async () => ({ path, name: 'reply' }) } as unknown as LocalHostRequester
  let chosen = target
  const { saveLocalAgentFile, exportLocalAgent } = createFileServices({
    dialogs: { chooseSavePath: async () => chosen } as unknown as Dialogs,
    scopeOf: () => ({ host, assertCurrent: () => undefined }),
  })
  for (const save of [saveLocalAgentFile, exportLocalAgent]) {
    chosen = target
    await expect(save('asset')).rejects.toThrow('is there already')
    chosen = join(target, 'below a file')
    await expect(save('asset')).rejects.toThrow('could not be saved there')
  }
  expect(await readFile(target, 'utf8')).toBe('old')
})

test('what was chosen in a dialog never reaches the next sign-in', async () => {
  const asked: string[] = []
  const host = {
    request: async (method: string) => {
      asked.push(method)
      return { path: '/reply', name: 'reply' }
    },
  } as unknown as LocalHostRequester
  let isSignedIn = true
  const chosen = async () => {
    isSignedIn = false
    return ['/chosen']
  }
  const { browseLocalAgentFolder, editLocalMcpConfiguration, attachLocalAgentFiles } = createFileServices({
    dialogs: { chooseFolder: chosen, chooseFiles: chosen } as unknown as Dialogs,
    scopeOf: () => ({
      host,
      assertCurrent() {
        if (!isSignedIn) throw new Error('Signed out')
      },
    }),
  })
  for (const choose of [
    browseLocalAgentFolder,
    () => editLocalMcpConfiguration('choose'),
    () => attachLocalAgentFiles(1),
  ]) {
    isSignedIn = true
    await expect(choose()).rejects.toThrow('Signed out')
  }
  expect(asked).toEqual([])
})
