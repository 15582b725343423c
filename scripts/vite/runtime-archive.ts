import { mkdir, mkdtemp, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { create } from 'tar'
import type { Plugin } from 'vite'
import type { ArchiveMetadata } from '../../src/core/runtime-archive/archive.ts'
import type { RuntimeManifest, RuntimeSource } from '../../src/core/runtime-archive/manifest.ts'
import type { RuntimePin } from '../../src/core/runtime-archive/pin.ts'
import { digestOf, fileDigest } from '../../src/machine/digest.ts'

/** The same files give the same archive to the byte, so a running service is replaced only when it has changed. */
async function pack(folder: string, archive: string, files: ReadonlyMap<string, string>): Promise<void> {
  for (const [name, content] of files) await writeFile(join(folder, name), content)
  await create(
    { file: archive, cwd: folder, gzip: { level: 9 }, portable: true, mtime: new Date(0), strict: true },
    [...files.keys()].toSorted(),
  )
}

/** Gives what the application must know of it. */
export async function writeArchive(resources: string, service: string): Promise<RuntimePin> {
  const code = new Map([
    ['service', service],
    // The program has no ending, so only this says that it is a module.
    ['package.json', '{"type":"module"}\n'],
  ])
  const inputs = digestOf(JSON.stringify([...code]))
  const pins = {
    commit: inputs,
    buildInputsSha256: inputs,
    // Nothing of another maker is in it, so nothing is patched.
    patchSha256: digestOf(''),
    helperSha256: digestOf(service),
  }
  const manifest: RuntimeManifest = { version: 1, ...pins, platform: process.platform, architecture: process.arch }
  const files = new Map([...code, ['ready.json', `${JSON.stringify(manifest)}\n`]])

  const resource = `${process.platform}-${process.arch}-${inputs.slice(0, 24)}.archive`
  const folder = join(resources, resource)
  await mkdir(folder, { recursive: true })
  const archive = join(folder, 'runtime.tgz')
  const staging = await mkdtemp(join(tmpdir(), 'quillmar-runtime-'))
  try {
    await pack(staging, archive, files)
  } finally {
    await rm(staging, { recursive: true, force: true })
  }
  const metadata: ArchiveMetadata = {
    version: 1,
    archiveSha256: await fileDigest(archive),
    archiveBytes: (await stat(archive)).size,
    expandedBytes: [...files.values()].reduce((sum, content) => sum + Buffer.byteLength(content), 0),
    files: files.size,
    manifest,
    directoryLinks: [],
  }
  const metadataText = JSON.stringify(metadata)
  await writeFile(join(folder, 'metadata.json'), metadataText)
  const source: RuntimeSource = {
    controlRequired: false,
    ...pins,
    archive: { metadataSha256: digestOf(metadataText) },
  }
  return { resource, source }
}

/** Packs the one program of the build into the archive that ships with the application, and notes its digests. */
export const runtimeArchive = (options: { readonly resources: string; readonly pinFile: string }): Plugin => ({
  name: 'runtime-archive',
  async generateBundle(_, bundle) {
    const [service, ...others] = Object.values(bundle)
    if (service?.type !== 'chunk' || others.length > 0) return this.error('The runtime must be one program')
    await rm(options.resources, { recursive: true, force: true })
    await writeFile(options.pinFile, JSON.stringify(await writeArchive(options.resources, service.code)))
  },
})
