import { realpath, stat } from 'node:fs/promises'
import type { Dialogs } from '#platform/contract.ts'

/** Null when the person cancelled. */
export async function chooseProjectFolders(
  dialogs: Dialogs,
  assertCurrent: () => void,
): Promise<readonly string[] | null> {
  assertCurrent()
  const chosen = await dialogs.chooseFolders({ title: 'Choose project folders' })
  assertCurrent()
  if (!chosen) return null
  if (chosen.length > 20) throw new Error('Choose up to 20 folders')
  const folders = new Set<string>()
  for (const path of chosen) {
    const folder = await realpath(path)
    if (!(await stat(folder)).isDirectory()) throw new Error('Choose a folder')
    assertCurrent()
    folders.add(folder)
  }
  return [...folders]
}
