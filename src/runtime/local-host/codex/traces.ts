import { lstat, rmdir } from 'node:fs/promises'
import { join } from 'node:path'
import { isMissing } from '#machine/private-files.ts'
import type { Catalog } from '../storage/catalog.ts'
import type { SettingsStore } from '../storage/settings.ts'

/** Codex puts these over the real ones while a command runs, and a killed one leaves them behind. */
const names = ['.git', '.agents', '.codex', '.aws']

export type CodexTraces = ReturnType<typeof createCodexTraces>

/** Remembers which folders were not there before Codex worked, also over a crash, and takes the empty ones away again. */
export function createCodexTraces(catalog: Catalog, settings: SettingsStore) {
  const save = (paths: readonly string[]) => catalog.change(() => settings.set('codexTraces', paths))

  return {
    async expectIn(folders: readonly string[]): Promise<void> {
      const paths = folders.flatMap((folder) => names.map((name) => join(folder, name)))
      const isNew = await Promise.all(paths.map((path) => lstat(path).then(() => false, isMissing)))
      const known = settings.get('codexTraces')
      const expected = paths.filter((path, place) => isNew[place] && !known.includes(path))
      if (expected.length > 0) save([...known, ...expected])
    },

    /** Only while no Codex of ours works. Never fails: what is left goes the next time. */
    async clear(): Promise<void> {
      try {
        const paths = settings.get('codexTraces')
        if (paths.length === 0) return
        // What holds anything is somebody's own, and stays.
        await Promise.all(paths.map((path) => rmdir(path).catch(() => {})))
        save([])
      } catch (error) {
        console.error(error)
      }
    },
  }
}
