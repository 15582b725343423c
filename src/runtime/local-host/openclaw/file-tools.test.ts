import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { chmod, link, mkdir, readdir, readFile, stat, symlink, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { expect, test } from 'vitest'
import { makeTemporaryFolder } from '#machine/testing/temporary-folder.ts'
import { useFiles } from './file-tools.ts'

async function startProject() {
  const home = await makeTemporaryFolder()
  const project = join(home, 'project')
  await mkdir(join(project, '.git'), { recursive: true })
  await writeFile(join(home, 'taxes'), 'old')
  const folder = { folder: project, mcpFile: join(project, 'mcp.json') }
  const use = (name: string, input: object) => useFiles({ id: '1', name, arguments: JSON.stringify(input) }, folder)
  return { home, project, use }
}

test('an agent changes the files of its project, and no others', async () => {
  const { home, project, use } = await startProject()
  await symlink(home, join(project, 'out'))
  await symlink(join(home, 'new'), join(project, 'leads-to-nothing'))
  await symlink('.git', join(project, 'hidden'))
  await link(join(home, 'taxes'), join(project, 'shared'))

  const path = 'notes/today.md'
  expect(await use('write', { path, content: 'one two' })).toMatchObject({ isDone: true })
  await chmod(join(project, path), 0o750)
  expect(await use('edit', { path, old: 'two', new: 'three' })).toMatchObject({ isDone: true })
  expect((await stat(join(project, path))).mode & 0o777).toBe(0o750)
  expect(await use('read', { path: join(project, path) })).toEqual({ isDone: true, output: 'one three' })
  expect(await use('write', { path: 'shared', content: 'new' })).toMatchObject({ isDone: true })
  expect(await use('list', {})).toMatchObject({ output: expect.stringContaining('notes/\n') as string })

  const elsewhere = ['../taxes', '../taxes/x', join(home, 'taxes'), 'out/taxes', 'out/taxes/x', 'out/gone']
  const orders = [
    '.git/config',
    '.GIT/config',
    'git~1/config',
    'hidden/config',
    '.hg/hgrc',
    '.claude/settings.json',
    'mcp.json',
  ]
  for (const path of [...elsewhere, ...orders]) {
    const output = expect.stringMatching(/^You may (?:only use files|not use what)/) as string
    expect(await use('write', { path, content: 'new' })).toEqual({ isDone: false, output })
    expect(await use('read', { path })).toEqual({ isDone: false, output })
  }
  expect(await use('write', { path: 'leads-to-nothing', content: 'new' })).toMatchObject({ isDone: false })
  expect(await readFile(join(home, 'taxes'), 'utf8')).toBe('old')
  expect(await readdir(home)).toEqual(['project', 'taxes'])

  expect(await use('write', { path: '.editorconfig', content: '' })).toMatchObject({ isDone: true })
  const read = { id: '1', name: 'read', arguments: '{"path":".profile"}' }
  expect(await useFiles(read, { folder: homedir(), mcpFile: null })).toMatchObject({
    output: expect.stringMatching(/^You may not use what/) as string,
  })
})

test('an agent makes and changes no repository, since its settings and hooks run commands', async () => {
  const { project, use } = await startProject()
  await mkdir(join(project, 'shop/hooks'), { recursive: true })
  await mkdir(join(project, 'shop/tree/.git'), { recursive: true })
  await writeFile(join(project, 'shop/HEAD'), 'ref: refs/heads/main\n')
  const isWritten = async (path: string, content = 'new') => (await use('write', { path, content })).isDone

  for (const path of ['shop/config', 'shop/hooks/pre-commit']) expect(await isWritten(path)).toBe(false)
  for (const content of ['ref: refs/heads/main', 'a'.repeat(40)]) {
    for (const path of ['notes/HEAD', 'notes/head']) expect(await isWritten(path, content)).toBe(false)
  }
  for (const path of ['bin/head', 'bin/HEAD', 'bin/config', 'shop/tree/src/main.ts'])
    expect(await isWritten(path)).toBe(true)
})

test('what is no text is neither waited for nor broken', async () => {
  const { project, use } = await startProject()
  execFileSync('mkfifo', [join(project, 'pipe')])
  const latin = Buffer.from('Gr\xfc\xdfe', 'latin1')
  await writeFile(join(project, 'latin'), latin)
  for (const path of ['pipe', 'latin', '.']) {
    expect(await use('read', { path })).toMatchObject({ isDone: false })
    expect(await use('edit', { path, old: 'Gr', new: 'gr' })).toMatchObject({ isDone: false })
  }
  expect(await use('write', { path: 'pipe', content: 'new' })).toMatchObject({ isDone: false })
  expect(await readFile(join(project, 'latin'))).toEqual(latin)
})

test('a file that the person has made read-only stays as it is', async () => {
  const { project, use } = await startProject()
  await writeFile(join(project, 'contract'), 'signed', { mode: 0o444 })
  const refused = { isDone: false, output: 'This file is read-only.' }
  expect(await use('write', { path: 'contract', content: 'new' })).toEqual(refused)
  expect(await use('edit', { path: 'contract', old: 'signed', new: 'new' })).toEqual(refused)
  expect(await use('read', { path: 'contract' })).toEqual({ isDone: true, output: 'signed' })
})

test('a folder that becomes a link at the wrong moment leads nowhere', async () => {
  const { home, project, use } = await startProject()
  // What the agent makes there meanwhile may stand in its way.
  const swap = `
    const { mkdirSync, renameSync, rmSync, symlinkSync } = require('node:fs')
    const { home, project } = require('node:worker_threads').workerData
    const [folder, aside] = [project + '/folder', project + '/aside']
    const steps = [
      () => renameSync(folder, aside),
      () => symlinkSync(home, folder),
      () => rmSync(folder, { recursive: true, force: true }),
      () => renameSync(aside, folder),
    ]
    mkdirSync(folder)
    require('node:worker_threads').parentPort.postMessage('ready')
    for (let count = 0; ; count++) {
      try {
        steps[count % steps.length]()
      } catch {}
    }`
  const other = new Worker(swap, { eval: true, workerData: { home, project } })
  await once(other, 'message')
  try {
    for (let round = 0; round < 120; round++) {
      await use('write', { path: 'folder/taxes', content: 'new' })
      expect(await use('read', { path: 'folder/taxes' })).not.toMatchObject({ output: 'old' })
    }
  } finally {
    await other.terminate()
  }
  expect(await readFile(join(home, 'taxes'), 'utf8')).toBe('old')
})
