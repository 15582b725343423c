import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { startApplication } from '../../tests/support/application.ts'
import { bareWindow } from './bare-window.ts'
import type { Group } from './figures.ts'
import { afterStart } from './fresh-start.ts'
import { treeProcessorTime } from './processes.ts'
import { onStage } from './stage.ts'

const restMs = 20_000

/** Share of one processor that everything below a process uses while nobody touches it. */
export async function useAtRest(pid: number): Promise<number> {
  const before = await treeProcessorTime(pid)
  await pause(restMs)
  return (100 * ((await treeProcessorTime(pid)) - before)) / restMs
}

async function useOfBareWindow(): Promise<number> {
  const folder = await mkdtemp(join(tmpdir(), 'quillmar-bench-'))
  try {
    return await afterStart(bareWindow(folder), 20_000, (_, pid) => useAtRest(pid))
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}

export const measureRest: Group = async (report) => {
  report({ name: 'A bare window left alone, to compare', measured: await useOfBareWindow(), limit: 4, unit: '%' })
  const welcome = await startApplication({ origin: 'http://127.0.0.1:9' })
  // The film has come by then.
  await pause(5000)
  report({ name: 'The welcome screen left alone', measured: await useAtRest(welcome.corePid), limit: 40, unit: '%' })
  await welcome.quit()
  await onStage({}, async ({ service, application }) => {
    // The workspace loads what the person may open next.
    await pause(45_000)
    const used = await useAtRest(application.corePid)
    report({ name: 'The workspace left alone while agents work', measured: used, limit: 4, unit: '%' })
    service.publish('agent_juniper', 'main', 'run', { run_id: 'run_rest', status: 'running' })
    await pause(3000)
    const usedInView = await useAtRest(application.corePid)
    report({ name: '… and one of them in the open conversation', measured: usedInView, limit: 4, unit: '%' })
  })
}
