import { dequal } from 'dequal/lite'
import { Refusal } from '../http.ts'
import type { Streams } from '../streams.ts'
import { type Agent, type Conversation, createConversation, newId, storeMessage } from '../workspace.ts'
import { runMessage, runSummary } from './records.ts'
import {
  type Attempt,
  type DefinitionStep,
  digestOf,
  type SavedWorkflow,
  waitingOf,
  type WorkflowRun,
  workflowsOf,
} from './state.ts'

export interface StartOptions {
  readonly source: string
  readonly hasCard?: boolean
}

/** Lets workflows run: one step after the other, until one waits, breaks or was the last. */
export interface WorkflowMachine {
  start(agent: Agent, workflow: SavedWorkflow, conversation: Conversation, options: StartOptions): WorkflowRun
  approve(agent: Agent, run: WorkflowRun, approved: boolean, checkpoint: unknown, resumeCount: number): void
  answer(agent: Agent, run: WorkflowRun, questionAt: string): void
  retry(agent: Agent, run: WorkflowRun): void
  /** Tells the conversation what waits beside its messages. */
  publishWaiting(agent: Agent, conversation: Conversation): void
  /** Starts the runs of the schedules that count in seconds. */
  follow(agent: Agent, workflow: SavedWorkflow): void
  dispose(): void
}

const now = () => new Date().toISOString()

const flatten = (steps: readonly DefinitionStep[]): DefinitionStep[] =>
  steps.flatMap((step) => {
    const nested = step.parallel?.branches ?? step.steps
    return nested ? flatten(nested) : [step]
  })

/** The conditions that the demo's workflows use. */
function holds(condition: string | undefined, { approved, flow }: WorkflowRun): boolean {
  if (condition === undefined) return true
  const [, declined, step] = /^(!?)\$(\w+)\.approved$/.exec(condition) ?? []
  if (step) return approved.get(step) === !declined
  const [, source, status] = /^\$(\w+)\.json\.status == "(\w+)"$/.exec(condition) ?? []
  return source !== undefined && (flow.get(source) === 'succeeded') === (status === 'done')
}

const kindOf = (name: string | undefined) =>
  name === 'openclaw.agent' ? 'agent' : name?.startsWith('orlet.') ? 'message' : 'command'

export interface MachineOptions {
  readonly streams: Streams
  readonly publishSnapshot: (agent: Agent, conversation: Conversation) => void
  /** Factor for how long a step takes. */
  readonly work: number
}

export function createWorkflowMachine({ streams, publishSnapshot, work }: MachineOptions): WorkflowMachine {
  const timers = new Set<NodeJS.Timeout>()
  const schedules = new Map<string, NodeJS.Timeout>()
  const later = (ms: number, action: () => void) => {
    const timer = setTimeout(() => {
      timers.delete(timer)
      action()
    }, ms * work)
    timers.add(timer)
  }

  function publish(agent: Agent, run: WorkflowRun): void {
    const { conversation } = run
    if (!run.hasCard) return publishWaiting(agent, conversation)
    const message = runMessage(run)
    storeMessage(conversation, message)
    streams.publish(conversation, 'message', { message })
  }

  function publishWaiting(agent: Agent, conversation: Conversation): void {
    const runs = workflowsOf(agent).runs.filter((run) => run.conversation === conversation && !run.hasCard)
    const stopped = runs.filter(({ status, isDismissed }) => status === 'failed' && !isDismissed)
    Object.assign(waitingOf(conversation), {
      waiting_runs: runs.filter(({ status, isDismissed }) => status === 'blocked' && !isDismissed).map(runSummary),
      stopped_runs: stopped.map((run) => ({
        id: `stop_${run.id}`,
        run: runSummary(run),
        occurred_at: run.finishedAt ?? run.startedAt,
        message: run.error ?? '',
      })),
    })
    publishSnapshot(agent, conversation)
  }

  function end(agent: Agent, run: WorkflowRun, status: string, more: Partial<WorkflowRun> = {}): void {
    Object.assign(run, { status, finishedAt: now(), ...more })
    publish(agent, run)
  }

  function goOn(agent: Agent, run: WorkflowRun): void {
    Object.assign(run, {
      status: 'running',
      finishedAt: null,
      checkpoint: null,
      note: null,
      error: null,
      retryStepId: null,
    })
    const next = flatten(run.workflow.definition.steps).find(
      (step) => !['succeeded', 'skipped'].includes(run.flow.get(step.id) ?? '') && holds(step.when, run),
    )
    if (!next) return end(agent, run, 'succeeded')
    if (next.approval) {
      run.flow.set(next.id, 'waiting')
      // The client has to send back what it does not know, too.
      const checkpoint = { kind: 'approval', ...next.approval, step: { id: next.id, token: newId('pause') } }
      Object.assign(run, { status: 'needs_approval', checkpoint })
      return publish(agent, run)
    }
    runStep(agent, run, next)
  }

  /** What an agent says while it does a step. No list of threads shows it. */
  function talkOf(agent: Agent, stepId: string, asked: string | undefined, said: string | undefined): string {
    const talk = createConversation(newId('conversation'), stepId)
    const lines = [asked, said].filter((text) => text !== undefined)
    for (const [index, text] of lines.entries())
      storeMessage(talk, { id: newId('msg'), role: index === 0 ? 'user' : 'assistant', text, created_at: now() })
    agent.conversations.set(talk.id, talk)
    return talk.id
  }

  function runStep(agent: Agent, run: WorkflowRun, step: DefinitionStep): void {
    const pipeline = run.workflow.pipelines[step.pipeline ?? '']
    const act = pipeline?.act ?? {}
    const earlier = run.attempts.filter(({ definition_step_id }) => definition_step_id === step.id)
    const [command] = pipeline?.commands ?? []
    const attempt: Attempt = {
      id: newId('step'),
      definition_step_id: step.id,
      kind: kindOf(command?.name),
      attempt: earlier.length + 1,
      status: 'running',
      started_at: now(),
      finished_at: null,
      model: command?.model ?? null,
      conversation_id: command?.model ? talkOf(agent, step.id, command.detail, act.asks ?? act.summary) : null,
      output: '',
    }
    run.attempts.push(attempt)
    run.flow.set(step.id, 'running')
    publish(agent, run)
    later(act.ms ?? 1500, () => {
      const isFirst = earlier.length === 0
      Object.assign(attempt, { finished_at: now(), summary: act.summary ?? null })
      run.spentUsd += act.usd ?? 0.004
      if (isFirst && act.asks) {
        Object.assign(attempt, { status: 'succeeded', stopped: { note: act.asks, reason: null } })
        run.flow.set(step.id, 'waiting')
        return end(agent, run, 'blocked', { note: act.asks })
      }
      if (isFirst && act.fails) {
        Object.assign(attempt, { status: 'failed', exit_code: 1, error: act.fails, summary: null })
        run.flow.set(step.id, 'failed')
        return end(agent, run, 'step_failed', { error: act.fails, retryStepId: attempt.id })
      }
      Object.assign(attempt, {
        status: 'succeeded',
        output: act.output ?? '',
        ...(attempt.kind === 'command' && { exit_code: 0 }),
      })
      run.flow.set(step.id, 'succeeded')
      goOn(agent, run)
    })
  }

  function start(agent: Agent, workflow: SavedWorkflow, conversation: Conversation, options: StartOptions) {
    const run: WorkflowRun = {
      id: newId('workflow_run'),
      workflow,
      conversation,
      hasCard: options.hasCard ?? true,
      source: options.source,
      startedAt: now(),
      digest: digestOf(workflow),
      status: 'running',
      finishedAt: null,
      note: null,
      error: null,
      spentUsd: 0,
      resumeCount: 0,
      checkpoint: null,
      retryStepId: null,
      isDismissed: false,
      flow: new Map(),
      approved: new Map(),
      attempts: [],
    }
    workflowsOf(agent).runs.unshift(run)
    goOn(agent, run)
    return run
  }

  return {
    start,
    approve(agent, run, approved, checkpoint, resumeCount) {
      if (run.status !== 'needs_approval' || run.resumeCount !== resumeCount || !dequal(run.checkpoint, checkpoint))
        throw new Refusal(409, 'This run does not wait for that decision any more.')
      const step = flatten(run.workflow.definition.steps).find(({ id }) => run.flow.get(id) === 'waiting')!
      run.resumeCount += 1
      run.approved.set(step.id, approved)
      run.flow.set(step.id, 'succeeded')
      if (approved) return goOn(agent, run)
      Object.assign(run, { status: 'running', checkpoint: null })
      publish(agent, run)
      later(1500, () => end(agent, run, 'cancelled'))
    },
    answer(agent, run, questionAt) {
      if (run.status !== 'blocked' || run.finishedAt !== questionAt)
        throw new Refusal(409, 'This question was answered already.')
      run.resumeCount += 1
      goOn(agent, run)
    },
    retry(agent, run) {
      if (run.retryStepId === null) throw new Refusal(409, 'No step of this run can be retried.')
      run.resumeCount += 1
      goOn(agent, run)
    },
    publishWaiting,
    follow(agent, workflow) {
      for (const { key, schedule, paused, conversation_id } of workflow.schedules) {
        const id = JSON.stringify([agent.id, workflow.key, key])
        clearInterval(schedules.get(id))
        const conversation = agent.conversations.get(conversation_id)
        if (paused || schedule.type !== 'interval' || !conversation) continue
        const run = () => {
          if (workflow.schedules.some((one) => one.key === key))
            start(agent, workflow, conversation, { source: 'schedule' })
        }
        schedules.set(id, setInterval(run, Math.max(5, Number(schedule.seconds)) * 1000))
      }
    },
    dispose() {
      for (const timer of [...timers, ...schedules.values()]) clearTimeout(timer)
      timers.clear()
      schedules.clear()
    },
  }
}
