import { randomUUID } from 'node:crypto'
import { copyFile, chmod, mkdir, mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, onTestFinished, test, vi } from 'vitest'
import { isRunning } from '#machine/lock-holder.ts'
import { localReplyText } from '#shared/local-agents/reply-text.ts'
import { createHostProfile, restingHistory } from '../../testing/host-process.ts'

const standIn = fileURLToPath(new URL('../../testing/claude-stand-in.mjs', import.meta.url))

test('Claude Code is found where the terminal finds it, answers, stops and keeps the conversation', async () => {
  const home = await mkdtemp(join(tmpdir(), 'quillmar-claude-'))
  onTestFinished(() => rm(home, { recursive: true, force: true }))
  const project = join(home, 'project')
  const commandFolder = join(project, '.claude', 'commands', 'team')
  await mkdir(commandFolder, { recursive: true })
  await writeFile(join(commandFolder, 'ship.md'), 'Ship it')
  await writeFile(join(home, '.bash_profile'), `echo Welcome; export PATH="${home}:${dirname(process.execPath)}:/bin"`)
  const { client, profile, start, kill } = await createHostProfile({
    HOME: home,
    SHELL: '/bin/bash',
    QUILLMAR_SECRET: 'hidden',
  })
  const host = await start()
  const status = async () => (await client.request('status', { runtime: 'claude' })).status
  expect(await status()).toBe('missing')
  await copyFile(standIn, join(home, 'claude'))
  await chmod(join(home, 'claude'), 0o700)
  expect(await status()).toBe('sign-in-required')

  const runtime = { kind: 'claude' } as const
  const { id: agentId } = await client.request('saveAgent', { name: 'Ada', folder: project, runtime })
  const { id: threadId } = await client.request('createThread', { agentId })
  const commands = async () => (await client.request('commands', { threadId })).map(({ name }) => name)
  expect(await commands()).toEqual(['team:ship'])
  const submit = (text: string, attachments: string[] = []) =>
    client.request('submit', { threadId, operationId: randomUUID(), text, attachments })
  const say = async (text: string, attachments?: string[]) => {
    const { id } = await submit(text, attachments)
    return (await restingHistory(client, threadId)).events.filter(({ operationId }) => operationId === id)
  }
  const file = await client.request('importAsset', { path: join(commandFolder, 'ship.md') })
  expect((await say('Hello', [file.id])).at(-1)).toMatchObject({ status: 'failed', failure: 'claude-sign-in' })
  await writeFile(join(home, 'signed-in'), '')
  expect(await status()).toBe('ready')

  const events = await say('Again')
  expect(localReplyText(events)).toMatch(/^Let me see\.\n\nYou said: .*Hello.*ship\.md.*Again$/s)
  expect(events.flatMap((event) => (event.kind === 'tool' ? [[event.name, event.nativeTool?.status]] : []))).toEqual([
    ['Bash', 'running'],
    ['Bash', 'failed'],
  ])
  // Web servers and containers read what agents make, as they read what the person makes.
  expect((await stat(join(home, '.claude'))).mode).toBe((await stat(project)).mode)
  await kill(host)
  await start()
  expect(await commands()).toEqual(['compact', 'review'])

  const waiting = join(home, 'waiting')
  /** Of a process that Claude Code has started and left behind. */
  const leftBehind = () => vi.waitFor(async () => Number((await readFile(waiting, 'utf8')) || NaN), 10_000)
  const { id: operationId } = await submit('Wait for ever')
  const first = await leftBehind()
  await client.request('stop', { operationId })
  await vi.waitFor(() => expect(isRunning(first)).toBe(false), 10_000)
  expect((await restingHistory(client, threadId)).operations.at(-1)).toMatchObject({ status: 'interrupted' })
  await rm(join(home, '.claude', 'projects'), { recursive: true })
  expect(localReplyText(await say('After a month'))).toMatch(/You said: .*Again.*After a month$/s)
  expect(localReplyText(await say('<b>Short</b>'))).toContain('You said: <b>Short')
  const asked = (await readFile(join(home, 'asked.jsonl'), 'utf8')).trim().split('\n')
  expect(asked.at(-1)).toContain('"--resume"')
  expect(asked.at(-1)).toContain(`"--add-dir","${join(profile.directory, 'assets', file.id)}"`)
  expect(asked.at(-1)).not.toContain('QUILLMAR')

  expect(await client.request('discover', { agentId })).toEqual([])
  const { id: other } = await client.request('saveAgent', { name: 'Bo', folder: project, runtime })
  const nativeId = (await client.request('threads', { agentId }))[0]!.nativeId!
  await client.request('deleteAgent', { agentId })
  expect(await client.request('discover', { agentId: other })).toMatchObject([{ id: nativeId, folder: project }])
  const copy = await client.request('importNative', { agentId: other, nativeId })
  const { imported } = await client.request('history', { threadId: copy.id })
  expect(imported?.slice(-3)).toMatchObject([
    { role: 'user', text: '<b>Short</b>' },
    { text: 'Let me see.' },
    { role: 'assistant', text: 'You said: <b>Short</b>' },
  ])
  expect(await client.request('adoptNative', { agentId: other, nativeId })).toMatchObject({ nativeId })

  await rm(waiting)
  await client.request('submit', { threadId: copy.id, operationId: randomUUID(), text: 'For ever', attachments: [] })
  const second = await leftBehind()
  await client.request('deleteAgent', { agentId: other })
  await vi.waitFor(() => expect(isRunning(second)).toBe(false), 10_000)
}, 60_000)
