import { once } from 'node:events'
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { Worker } from 'node:worker_threads'
import { expect, test } from 'vitest'
import { openBuildFiles } from './build-files.ts'
import { makeTemporaryFolder } from './testing/temporary-folder.ts'

test('an upgrade takes nothing from the running application', async () => {
  const folder = await makeTemporaryFolder()
  await mkdir(join(folder, 'ui/assets'), { recursive: true })
  await writeFile(join(folder, 'ui/assets/late panel.js'), 'late')
  await writeFile(join(folder, 'secret'), 'secret')
  await writeFile(
    join(folder, 'worker.mjs'),
    `import { parentPort } from 'node:worker_threads'; parentPort.postMessage('alive')`,
  )
  const shipped = {
    directory: join(folder, 'resources'),
    source: { controlRequired: false, commit: '', patchSha256: '' },
  }
  await mkdir(shipped.directory)
  await writeFile(join(shipped.directory, 'runtime.tgz'), 'archive')
  const files = openBuildFiles(
    { pageFolder: join(folder, 'ui'), cacheWorker: pathToFileURL(join(folder, 'worker.mjs')), runtime: shipped },
    join(await makeTemporaryFolder(), 'copy'),
  )
  const readAll = async () => {
    const paths = ['/assets/late%20panel.js', '/assets', '/missing.js', '/..%2fsecret', '/%']
    const found = await Promise.all(paths.map(files.page.read))
    return found.map((body) => body && String(body))
  }
  expect(await readAll()).toEqual(['late', null, null, null, null])
  await files.hold()
  await rm(folder, { recursive: true })
  // Each reload reads them again.
  for (const _ of [1, 2]) expect(await readAll()).toEqual(['late', null, null, null, null])
  expect(await readFile(join(files.runtime!.directory, 'runtime.tgz'), 'utf8')).toBe('archive')
  expect(await once(new Worker(files.cacheWorker()), 'message')).toEqual(['alive'])
})
