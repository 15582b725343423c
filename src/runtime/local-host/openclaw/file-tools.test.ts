import { mkdir, readdir, readFile, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeTemporaryFolder } from '#machine/testing/temporary-folder.ts'
import { useFiles } from './file-tools.ts'

test('an agent changes the files of its project, and no others', async () => {
  const home = await makeTemporaryFolder()
  const project = join(home, 'project')
  await mkdir(join(project, '.git'), { recursive: true })
  await writeFile(join(home, 'taxes'), 'old')
  await symlink(home, join(project, 'out'))
  await symlink(join(home, 'new'), join(project, 'leads-to-nothing'))
  const use = (name: string, input: object) => useFiles({ id: '1', name, arguments: JSON.stringify(input) }, project)

  const path = 'notes/today.md'
  expect(await use('write', { path, content: 'one two' })).toMatchObject({ isDone: true })
  expect(await use('edit', { path, old: 'two', new: 'three' })).toMatchObject({ isDone: true })
  expect(await use('read', { path })).toEqual({ isDone: true, output: 'one three' })
  for (const path of ['../taxes', join(home, 'taxes'), 'out/taxes', 'leads-to-nothing', '.git/config']) {
    expect(await use('write', { path, content: 'new' })).toMatchObject({ isDone: false })
    expect(await use('read', { path })).toMatchObject({ isDone: false })
  }
  expect(await readFile(join(home, 'taxes'), 'utf8')).toBe('old')
  expect(await readdir(home)).toEqual(['project', 'taxes'])
})
