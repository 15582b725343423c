import { readdir, readFile } from 'node:fs/promises'

/** A process with everything that it started. */
export async function processTree(root: number): Promise<number[]> {
  const parents = new Map<number, number>()
  for (const name of await readdir('/proc')) {
    const pid = Number(name)
    if (!pid) continue
    const status = await readFile(`/proc/${pid}/stat`, 'utf8').catch(() => '')
    // The name before it may hold spaces and brackets.
    parents.set(pid, Number(status.slice(status.lastIndexOf(')') + 2).split(' ')[1]))
  }
  const isBelow = (pid: number | undefined): boolean => pid !== undefined && (pid === root || isBelow(parents.get(pid)))
  return [...parents.keys()].filter(isBelow)
}

/** Processor time of all threads of a process in milliseconds. */
export async function processorTime(pid: number): Promise<number> {
  const threads = await readdir(`/proc/${pid}/task`).catch(() => [])
  const times = await Promise.all(
    threads.map(async (thread) =>
      Number.parseInt(await readFile(`/proc/${pid}/task/${thread}/schedstat`, 'utf8').catch(() => '0')),
    ),
  )
  return times.reduce((sum, time) => sum + time, 0) / 1e6
}

const sumOf = async (pids: readonly number[], measure: (pid: number) => Promise<number>) =>
  (await Promise.all(pids.map(measure))).reduce((sum, value) => sum + value, 0)

export const treeProcessorTime = async (root: number) => sumOf(await processTree(root), processorTime)

/** Memory of a process and all below it in MB. What several of them share counts once. */
export const treeMemory = async (root: number) =>
  sumOf(await processTree(root), async (pid) => {
    const text = await readFile(`/proc/${pid}/smaps_rollup`, 'utf8').catch(() => '')
    return Number(/^Pss:\s+(\d+)/m.exec(text)?.[1] ?? 0) / 1000
  })
