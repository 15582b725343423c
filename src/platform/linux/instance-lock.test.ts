import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { afterAll, expect, test, vi } from 'vitest'
import { pause } from '#shared/clock.ts'

const folder = mkdtempSync(join(tmpdir(), 'quillmar-instance-'))
const children: ChildProcess[] = []
afterAll(() => {
  for (const child of children) child.kill('SIGKILL')
  rmSync(folder, { recursive: true, force: true })
})

function start(...launchArguments: string[]) {
  const script = join(import.meta.dirname, 'testing/claim-instance.ts')
  // Longer than a socket's address may be.
  const place = join(folder, 'a'.repeat(100))
  const child = spawn(process.execPath, [script, place, ...launchArguments], { stdio: ['ignore', 'pipe', 'inherit'] })
  children.push(child)
  const lines: { isFirst?: boolean; received?: string[]; isEnding?: boolean }[] = []
  createInterface({ input: child.stdout }).on('line', (line) => lines.push(JSON.parse(line)))
  return { child, lines, isFirst: () => lines.find((line) => 'isFirst' in line)?.isFirst }
}

test('of many starts at once, also after a hard kill, one is the first and gets the arguments of all others', async () => {
  for (let round = 0; round < 4; round++) {
    const starts = Array.from({ length: 5 }, (_, index) => start(`quillmar-dev://${round}/${index}?a=1&b='$(x)`, '--x'))
    await vi.waitFor(() => expect(starts.every((one) => one.isFirst() !== undefined)).toBe(true), 20_000)
    const first = starts.filter((one) => one.isFirst())
    expect(first).toHaveLength(1)
    const others = starts.filter((one) => !one.isFirst())
    await vi.waitFor(() => expect(first[0]!.lines.filter((line) => line.received)).toHaveLength(4))
    const received = first[0]!.lines.flatMap((line) => line.received?.[0] ?? [])
    expect(received.toSorted()).toEqual(others.map((one) => String(one.child.spawnargs[3])).toSorted())
    for (const { child } of others) if (child.exitCode === null) await once(child, 'exit')
    expect(others.map(({ child }) => child.exitCode)).toEqual([0, 0, 0, 0])
    first[0]!.child.kill('SIGKILL')
  }
}, 60_000)

test('a start that is refused, or comes while the first one is ending, takes its place', async () => {
  const first = start()
  await vi.waitFor(() => expect(first.isFirst()).toBe(true), 10_000)
  const refused = start('--refused')
  await pause(1000)
  expect([refused.child.exitCode, refused.lines]).toEqual([null, []])
  refused.child.kill('SIGKILL')
  first.child.kill('SIGTERM')
  await vi.waitFor(() => expect(first.lines).toContainEqual({ isEnding: true }), 10_000)
  const next = start('quillmar-dev://link')
  await vi.waitFor(() => expect(next.isFirst()).toBe(true), 10_000)
  expect(first.lines.filter((line) => line.received)).toEqual([])
  next.child.kill('SIGKILL')
}, 30_000)
