import { randomUUID } from 'node:crypto'
import { isBlank } from '#shared/checks.ts'
import type { LocalHostInput } from '#shared/local-agents/methods.ts'
import type { LocalRoutine } from '#shared/local-agents/records.ts'
import { filledText, flag, number, recordOf, text } from '#shared/readers.ts'
import type { Host } from '../host.ts'
import { Refusal, required } from '../refusal.ts'
import { obstacleOf } from '../routines/scheduler.ts'
import { firstRunAfter } from '../routines/schedule.ts'
import type { StoredRoutine } from '../storage/routines.ts'
import { unknownConversation } from './conversation-rules.ts'
import { type MethodHandlers, taking } from './method.ts'

type NewRoutine = LocalHostInput<'saveRoutine'>
type Plan = Pick<StoredRoutine, 'threadId' | 'text' | 'intervalMinutes'>

const planMembers = { threadId: filledText, text, intervalMinutes: number }
const readThread = recordOf<LocalHostInput<'routines'>>({ threadId: filledText }, {})
const readNew = recordOf<NewRoutine>(planMembers, {})
const readChange = recordOf<{ readonly routineId: string; readonly enabled?: boolean } & Partial<Plan>>(
  { routineId: filledText },
  { enabled: flag, ...planMembers },
)
const readId = recordOf<LocalHostInput<'deleteRoutine'>>({ routineId: filledText }, {})

const unknownRoutine = 'This routine no longer exists'

export function createRoutineMethods(
  host: Host,
): Pick<MethodHandlers, 'routines' | 'saveRoutine' | 'updateRoutine' | 'deleteRoutine' | 'wakeRoutine'> {
  const { catalog, conversations, routines, turns } = host

  function checkPlan({ threadId, text: prompt, intervalMinutes }: Plan): void {
    required(conversations.find(threadId), unknownConversation)
    if (isBlank(prompt) || prompt.length > 16_000) throw new Refusal('Write a prompt of up to 16,000 characters.')
    if (!Number.isInteger(intervalMinutes) || intervalMinutes < 1 || intervalMinutes > 1440) {
      throw new Refusal('Choose an interval from 1 to 1,440 minutes.')
    }
  }

  function toRecord(routine: StoredRoutine): LocalRoutine {
    const { id, threadId, text: prompt, intervalMinutes, isEnabled, missed, nextAt, lastAt, lastTurn } = routine
    const obstacle = obstacleOf(host, routine)
    const status = lastTurn === null ? undefined : turns.find(lastTurn)?.status
    return {
      id,
      threadId,
      text: prompt,
      intervalMinutes,
      enabled: isEnabled,
      missed,
      ...(isEnabled && obstacle === undefined && { nextAt }),
      ...(obstacle !== undefined && { scheduleStatus: obstacle }),
      ...(lastAt !== null && status && { lastRun: { at: lastAt, status: status === 'completed' ? 'ok' : status } }),
    }
  }

  /** It may still wait until its conversation is free, long after the person has put an end to it or changed its words. */
  function withdrawRun({ lastTurn }: StoredRoutine): void {
    const turn = lastTurn === null ? null : turns.find(lastTurn)
    if (turn?.status === 'queued') turns.setState(turn, { status: 'interrupted' })
  }

  function save(routine: StoredRoutine, withdrawsRun = false): LocalRoutine {
    catalog.change(() => {
      routines.save(routine)
      if (withdrawsRun) withdrawRun(routine)
    })
    return toRecord(routine)
  }

  return {
    routines: taking(readThread, ({ threadId }) => routines.ofConversation(threadId).map(toRecord)),
    saveRoutine: taking(readNew, (plan) => {
      checkPlan(plan)
      return save({
        ...plan,
        id: randomUUID(),
        isEnabled: true,
        missed: 0,
        nextAt: firstRunAfter(Date.now(), plan.intervalMinutes),
        lastAt: null,
        lastTurn: null,
      })
    }),
    updateRoutine: taking(readChange, ({ routineId, enabled, ...change }) => {
      const before = required(routines.find(routineId), unknownRoutine)
      const isEnabled = enabled ?? before.isEnabled
      const next = { ...before, ...change, isEnabled }
      checkPlan(next)
      const isNewRhythm = next.intervalMinutes !== before.intervalMinutes || (isEnabled && !before.isEnabled)
      const nextAt = isNewRhythm ? firstRunAfter(Date.now(), next.intervalMinutes) : before.nextAt
      const isSameRun = isEnabled && next.text === before.text && next.threadId === before.threadId
      return { ...save({ ...next, nextAt }, !isSameRun), changed: JSON.stringify(next) !== JSON.stringify(before) }
    }),
    deleteRoutine: taking(readId, ({ routineId }) => ({
      deleted: catalog.change(() => {
        const routine = routines.find(routineId)
        if (routine) withdrawRun(routine)
        return routines.remove(routineId)
      }),
    })),
    wakeRoutine() {
      throw new Refusal('Only the Local scheduler can wake a routine')
    },
  }
}
