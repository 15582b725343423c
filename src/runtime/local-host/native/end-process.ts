import type { ChildProcess } from 'node:child_process'

const patienceMs = 5_000

/**
 * Ends a program that stops with its input, and what it started with it. False when something of it is still there. It
 * must have been started as the head of a process group.
 */
export async function endProcess(child: ChildProcess, ended: Promise<unknown>): Promise<boolean> {
  const endsInTime = async () => {
    const late = Promise.withResolvers<false>()
    const timer = setTimeout(() => late.resolve(false), patienceMs)
    const isEnded = await Promise.race([ended.then(() => true), late.promise])
    clearTimeout(timer)
    return isEnded
  }
  child.stdin?.end()
  if (await endsInTime()) return true
  killGroup(child, 'SIGKILL')
  return endsInTime()
}

export function killGroup({ pid }: ChildProcess, signal: NodeJS.Signals): void {
  try {
    if (pid) process.kill(-pid, signal)
  } catch {
    // It has ended by itself.
  }
}
