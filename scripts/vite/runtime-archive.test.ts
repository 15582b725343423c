import { execFileSync } from 'node:child_process'
import { mkdir, readdir, readFile, stat, symlink, truncate, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { create } from 'tar'
import { expect, test } from 'vitest'
import type { ArchiveMetadata } from '../../src/core/runtime-archive/archive.ts'
import { installDeviceRuntime } from '../../src/core/runtime-archive/install.ts'
import type { RuntimeSource } from '../../src/core/runtime-archive/manifest.ts'
import { makeTemporaryFolder } from '../../src/core/testing/temporary-folder.ts'
import { digestOf, fileDigest } from '../../src/machine/digest.ts'
import { writeArchive } from './runtime-archive.ts'

async function ship() {
  const folder = await makeTemporaryFolder()
  const { resource, source } = await writeArchive(join(folder, 'resources'), 'console.log(import.meta.url)')
  const bundledDirectory = join(folder, 'resources', resource)
  const cacheDirectory = join(folder, 'cache')
  const install = (expected: RuntimeSource = source) =>
    installDeviceRuntime({ bundledDirectory, cacheDirectory, expected })
  return { folder, source, bundledDirectory, cacheDirectory, install }
}

test('several installers at once make one copy that runs, and a damaged one is made anew', async () => {
  const { cacheDirectory, install } = await ship()
  const [first, ...others] = await Promise.all([install(), install(), install()])
  expect(new Set(others.map(({ directory }) => directory))).toEqual(new Set([first!.directory]))
  expect(await readdir(cacheDirectory)).toHaveLength(1)
  expect(execFileSync(process.execPath, [first!.serviceEntry], { encoding: 'utf8' })).toContain('/service')

  const { ino } = await stat(first!.serviceEntry)
  expect((await stat((await install()).serviceEntry)).ino).toBe(ino)
  for (const file of ['service', 'ready.json']) {
    await truncate(join(first!.directory, file))
    expect(execFileSync(process.execPath, [(await install()).serviceEntry], { encoding: 'utf8' })).toContain('/service')
  }
})

/** Packs the shipped files anew together with something that does not belong there, and pins the result. */
async function repack(
  { folder, source, bundledDirectory }: Awaited<ReturnType<typeof ship>>,
  add: (staging: string) => Promise<string>,
  change: Partial<ArchiveMetadata>,
): Promise<RuntimeSource> {
  const metadata = JSON.parse(await readFile(join(bundledDirectory, 'metadata.json'), 'utf8')) as ArchiveMetadata
  const staging = join(folder, 'staging')
  await mkdir(join(staging, 'inner'), { recursive: true })
  execFileSync('tar', ['xzf', join(bundledDirectory, 'runtime.tgz'), '-C', staging])
  const extra = await add(staging)
  const file = join(bundledDirectory, 'runtime.tgz')
  await create({ file, cwd: join(staging, 'inner'), gzip: true, preservePaths: true }, [
    ...['ready.json', 'service', 'package.json'].map((name) => `../${name}`),
    extra,
  ])
  const text = JSON.stringify({
    ...metadata,
    archiveSha256: await fileDigest(file),
    archiveBytes: (await stat(file)).size,
    ...change,
  })
  await writeFile(join(bundledDirectory, 'metadata.json'), text)
  return { ...source, archive: { metadataSha256: digestOf(text) } }
}

test.each<[string, (staging: string) => Promise<string>, Partial<ArchiveMetadata>, string]>([
  [
    'paths that lead out of the folder',
    async (staging) => (await writeFile(join(staging, 'one-more'), ''), '../one-more'),
    { files: 4 },
    'Device archive contains invalid entries',
  ],
  [
    'a symbolic link',
    async (staging) => (await symlink('/etc', join(staging, 'inner', 'link')), 'link'),
    {},
    'Device archive contains invalid entries',
  ],
  [
    'links inside each other',
    async (staging) => (await writeFile(join(staging, 'inner', 'file'), ''), 'file'),
    { directoryLinks: ['a/b', 'a/b/c'].map((path) => ({ path, target: 'native' })) },
    'Nested device archive links',
  ],
])('refuses an archive with %s, and leaves nothing behind', async (_, add, change, failure) => {
  const shipped = await ship()
  const expected = await repack(shipped, add, change)
  await expect(shipped.install(expected)).rejects.toThrow(failure)
  expect(await readdir(shipped.cacheDirectory).catch(() => [])).toEqual([])
})

test('refuses an archive that changed after the build, and one for another computer', async () => {
  const { bundledDirectory, source, install } = await ship()
  await expect(install({ ...source, commit: 'another' })).rejects.toThrow('does not match this app and computer')
  await truncate(join(bundledDirectory, 'runtime.tgz'), 100)
  await expect(install()).rejects.toThrow('Device archive is damaged')
})
