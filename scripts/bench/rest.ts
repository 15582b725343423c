import { setTimeout as pause } from 'node:timers/promises'
import { startApplication } from '../../tests/support/application.ts'
import type { Group } from './figures.ts'
import { treeProcessorTime } from './processes.ts'
import { onStage } from './stage.ts'

const restMs = 20_000

/** Share of one processor that everything below a process uses while nobody touches it. */
export async function useAtRest(pid: number): Promise<number> {
  const before = await treeProcessorTime(pid)
  await pause(restMs)
  return (100 * ((await treeProcessorTime(pid)) - before)) / restMs
}

export const measureRest: Group = async (report) => {
  const welcome = await startApplication({ origin: 'http://127.0.0.1:9' })
  // The film has come by then.
  await pause(5000)
  report({ name: 'The welcome screen left alone', measured: await useAtRest(welcome.corePid), limit: 40, unit: '%' })
  await welcome.quit()
  await onStage({}, async ({ application }) => {
    // The workspace loads what the person may open next.
    await pause(45_000)
    const used = await useAtRest(application.corePid)
    report({ name: 'The workspace left alone while agents work', measured: used, limit: 6, unit: '%' })
  })
}
