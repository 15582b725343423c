import type { Host } from '../host.ts'
import type { StoredRoutine } from '../storage/routines.ts'
import { dueRun } from './schedule.ts'

/** A timer that waits for the next run would sleep along with the computer, and follow no change of its clock. */
const lookEveryMs = 10_000

/** Why a routine cannot run in its conversation; undefined when it can. */
export function obstacleOf({ conversations, connections, turns }: Host, { threadId }: StoredRoutine) {
  const { kind, inferenceConnectionId = '' } = conversations.find(threadId)!.runtime
  if (kind === 'openclaw') {
    const mode = connections.find(inferenceConnectionId)?.mode
    if (!mode) return 'inference-disconnected'
    // Its key comes with the application, or the next sign-in. Until then each run would only leave a failure behind.
    if (mode !== 'codex' && !connections.open(inferenceConnectionId)) return 'unavailable'
  }
  return turns.hasUnknown(threadId) ? 'conversation-unresolved' : undefined
}

/** A run waits until the conversation is free. The next one does not wait for it too, or they would pile up. */
function isStillAtWork({ turns }: Host, { lastTurn }: StoredRoutine): boolean {
  const status = lastTurn === null ? undefined : turns.find(lastTurn)?.status
  return status === 'queued' || status === 'running'
}

/** A run and the time of the next one are written together, so that none happens twice. */
function runIfDue(host: Host, routine: StoredRoutine, now: number): void {
  const { catalog, routines, turns, runner } = host
  const { threadId, id, text } = routine
  const canRun = obstacleOf(host, routine) === undefined && !isStillAtWork(host, routine)
  const due = dueRun(routine, now, canRun)
  if (!due) return
  const { dueAt } = due
  const turnId = `routine-${id}-${dueAt}`
  catalog.change(() => {
    routines.save(dueAt === null ? due.routine : { ...due.routine, lastAt: now, lastTurn: turnId })
    if (dueAt !== null) turns.add({ id: turnId, threadId, text, attachments: [] })
  })
  if (dueAt !== null) runner.advance(threadId)
}

export function runDueRoutines(host: Host, now = Date.now()): void {
  for (const routine of host.routines.enabled()) {
    try {
      runIfDue(host, routine, now)
    } catch (error) {
      // The disk may be full, and the next look tries again. Or its conversation is damaged, and the others go on.
      console.error(error)
    }
  }
}

export function startScheduler(host: Host): void {
  setInterval(() => {
    try {
      runDueRoutines(host)
    } catch (error) {
      // Where nothing can be read now, the next look tries again.
      console.error(error)
    }
  }, lookEveryMs)
}
