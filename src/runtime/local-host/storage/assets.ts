import { randomUUID } from 'node:crypto'
import { constants } from 'node:fs'
import { access, copyFile, mkdir, readdir, rm, stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { LocalAsset } from '#shared/local-agents/records.ts'
import { Refusal, required } from '../refusal.ts'
import type { Catalog } from './catalog.ts'

const largestFile = 1024 ** 3
const unusedLimitMs = 24 * 60 * 60_000

export type AssetStore = ReturnType<typeof createAssetStore>

/** Copies of the files that messages carry, each under its own name in a folder of its own. */
export function createAssetStore({ sql, change }: Catalog, folder: string) {
  const pathOf = ({ id, name }: Pick<LocalAsset, 'id' | 'name'>) => join(folder, id, name)

  const find = (id: string) =>
    required(
      sql.get`SELECT id, name, bytes FROM assets WHERE id = ${id}` as unknown as LocalAsset | undefined,
      'This file is no longer with the Local agents',
    )

  /** What neither a message, a draft nor a reply holds, and nobody is about to put there. */
  const findUnused = () =>
    sql.all`
      SELECT id FROM assets WHERE importedAt < ${Date.now() - unusedLimitMs} AND id NOT IN (
        SELECT value ->> 'id' FROM turns, json_each(turns.attachments)
        UNION SELECT value ->> 'id' FROM conversations, json_each(conversations.attachments)
        UNION SELECT content ->> '$.asset.id' FROM events WHERE kind = 'artifact')`.map(({ id }) => id as string)

  return {
    pathOf,
    find: (id: string): LocalAsset => ({ ...find(id) }),

    async import(path: string): Promise<LocalAsset> {
      const found = await access(path, constants.R_OK)
        .then(() => stat(path))
        .catch(() => null)
      if (!found?.isFile()) throw new Refusal('Choose a file that can be read')
      if (found.size > largestFile) throw new Refusal('Choose a file no larger than 1 GB')
      const asset = { id: randomUUID(), name: basename(path), bytes: found.size }
      await mkdir(join(folder, asset.id), { recursive: true, mode: 0o700 })
      try {
        await copyFile(path, pathOf(asset), constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE)
        const { size: bytes } = await stat(pathOf(asset))
        const { id, name } = asset
        change(() => sql.run`INSERT INTO assets VALUES (${id}, ${name}, ${bytes}, ${Date.now()})`)
        return { id, name, bytes }
      } catch (error) {
        await rm(join(folder, asset.id), { recursive: true, force: true })
        throw error
      }
    },

    /** Also takes away what a process left that was ended while it copied. */
    async clearUnused(): Promise<void> {
      const unused = findUnused()
      if (unused.length > 0) {
        change(() => {
          for (const id of unused) sql.run`DELETE FROM assets WHERE id = ${id}`
        })
      }
      for (const id of await readdir(folder).catch(() => [])) {
        const isKnown = sql.get`SELECT 1 FROM assets WHERE id = ${id}`
        const isOld = async () => (await stat(join(folder, id))).mtimeMs < Date.now() - unusedLimitMs
        if (!isKnown && (unused.includes(id) || (await isOld()))) {
          await rm(join(folder, id), { recursive: true, force: true })
        }
      }
    },
  }
}
