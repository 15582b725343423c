import type { NewPart } from './demo/build.ts'
import { stepsFor, type Step } from './replies.ts'
import type { Faults } from './faults.ts'
import type { Streams } from './streams.ts'
import {
  type Agent,
  type Conversation,
  type HeldInput,
  isActive,
  type Message,
  type MessagePart,
  newId,
  type Run,
  storeMessage,
  touch,
} from './workspace.ts'

export interface Pace {
  /** Between two pieces of a reply. */
  readonly deltaMs: number
  /** Factor for everything that an agent does before it writes. */
  readonly work: number
}

/** Lets agents answer: one run at a time in a conversation, later messages wait. */
export interface Runs {
  /** Where the service is reached: agents open its pages. */
  origin: string
  /** What the agent says of the person's own browser, once it may see it. */
  lookAtBrowser(agentId: string): Promise<string>
  readonly pace: Pace
  /** The run exists at once; it may begin later. */
  accept(agent: Agent, conversation: Conversation, message: Message): Run
  isHeld(conversation: Conversation, run: Run): boolean
  /** Ends the active run; gives the ids of the runs that were stopped. */
  stop(agent: Agent, conversation: Conversation): string[]
  finish(agent: Agent, conversation: Conversation, run: Run, outcome: Pick<Run, 'status' | 'error'>): void
  dispose(): void
}

export function createRuns(streams: Streams, faults: Faults, pace: Pace): Runs {
  /** Runs that go on by themselves. */
  const driven = new WeakSet<Run>()
  const timers = new Set<NodeJS.Timeout>()
  let sequence = 0

  const later = (ms: number, action: () => void) => {
    const timer = setTimeout(() => {
      timers.delete(timer)
      action()
    }, ms)
    timers.add(timer)
  }
  const wait = (ms: number) => new Promise<void>((resolve) => later(ms, resolve))

  const publishMessage = (conversation: Conversation, message: Message) => {
    storeMessage(conversation, message)
    streams.publish(conversation, 'message', { message, run_id: message.run_id })
  }

  const publishRun = (conversation: Conversation, run: Run) => streams.publish(conversation, 'run', { ...run })

  async function useTool(conversation: Conversation, run: Run, step: Step & { do: 'tool' }, group: Message) {
    const callId = newId('call')
    const part = (status: string, more = {}): MessagePart => ({
      id: callId,
      type: 'tool_activity',
      tool_call_id: callId,
      label: step.label,
      status,
      ...(step.detail && { detail: step.detail }),
      ...(step.app && { app: step.app, app_name: step.appName }),
      ...more,
    })
    const earlier = group.parts ?? []
    publishMessage(conversation, { ...group, parts: [...earlier, part('running')] })
    await wait(step.ms * pace.work)
    if (!isActive(run)) return group
    const ended = step.error ? part('failed', { error: step.error }) : part('completed')
    const next = { ...group, parts: [...earlier, ended] }
    publishMessage(conversation, next)
    return next
  }

  async function say(conversation: Conversation, run: Run, text: string) {
    const id = newId('msg')
    const created_at = new Date().toISOString()
    const pieces = text.match(/\s*\S{1,12}/gu) ?? [text]
    conversation.streamed = ''
    for (const [index, piece] of pieces.entries()) {
      if (!isActive(run)) return
      conversation.streamed += piece
      streams.publish(conversation, 'delta', {
        run_id: run.run_id,
        seq: ++sequence,
        delta_text: piece,
        replace: false,
        message_id: id,
      })
      if (index < pieces.length - 1) await wait(pace.deltaMs)
    }
    conversation.streamed = ''
    run.text = [run.text, text].filter(Boolean).join('\n\n')
    publishMessage(conversation, { id, role: 'assistant', text, run_id: run.run_id, created_at })
  }

  /** A message of parts, which comes at once. */
  function post(conversation: Conversation, run: Run, parts: readonly NewPart[]) {
    publishMessage(conversation, {
      id: newId('msg'),
      role: 'assistant',
      text: '',
      run_id: run.run_id,
      created_at: new Date().toISOString(),
      schema_version: 1,
      parts: parts.map((part) => ({ id: newId('part'), ...part })),
    })
  }

  async function perform(agent: Agent, conversation: Conversation, run: Run, asked: string) {
    let tools: Message | null = null
    for (const step of stepsFor(agent, asked)) {
      if (!isActive(run)) return
      if (step.do === 'think') {
        conversation.reasoning = step.title
        streams.publish(conversation, 'reasoning', { run_id: run.run_id, title: step.title })
        await wait(step.ms * pace.work)
      } else if (step.do === 'tool') {
        tools ??= {
          id: newId('msg'),
          role: 'assistant',
          text: '',
          run_id: run.run_id,
          created_at: new Date().toISOString(),
          schema_version: 1,
          parts: [],
        }
        tools = await useTool(conversation, run, step, tools)
      } else if (step.do === 'say') {
        tools = null
        await say(conversation, run, step.text)
      } else if (step.do === 'post') {
        tools = null
        post(conversation, run, step.parts)
      } else if (step.do === 'look') {
        await say(conversation, run, await runs.lookAtBrowser(agent.id))
      } else if (step.do === 'browse') {
        streams.publish(conversation, 'browser', { id: newId('browser'), url: new URL(step.path, runs.origin).href })
      } else {
        runs.finish(agent, conversation, run, { status: 'failed', error: step.error })
        return
      }
    }
    if (isActive(run)) runs.finish(agent, conversation, run, { status: 'completed' })
  }

  function begin(agent: Agent, conversation: Conversation, { message, run }: HeldInput) {
    const { delivery: _, ...sent } = message
    driven.add(run)
    conversation.active = run
    run.status = 'running'
    publishMessage(conversation, sent)
    publishRun(conversation, run)
    perform(agent, conversation, run, message.text).catch((error: unknown) => {
      console.error(error)
      runs.finish(agent, conversation, run, { status: 'failed', error: 'The stand-in agent broke down.' })
    })
  }

  function beginNext(agent: Agent, conversation: Conversation) {
    if (isActive(conversation.active)) return
    const next = conversation.held.shift()
    if (next) begin(agent, conversation, next)
  }

  const runs: Runs = {
    origin: '',
    lookAtBrowser: async () => '',
    pace,
    accept(agent, conversation, message) {
      const run: Run = { run_id: newId('run'), status: 'accepted', text: '' }
      conversation.runs.set(run.run_id, run)
      const input = { message: { ...message, run_id: run.run_id }, run }
      const holdMs = faults.current.holdInputsMs
      if (!isActive(conversation.active) && conversation.held.length === 0 && holdMs === 0) {
        begin(agent, conversation, input)
        return run
      }
      conversation.held.push({ run, message: { ...input.message, delivery: 'waiting' } })
      touch(conversation)
      // A run that no timer drives, such as one of the demo's, makes room for the person.
      const standing = conversation.active
      if (standing && isActive(standing) && !driven.has(standing))
        later(3000 * pace.work, () => runs.finish(agent, conversation, standing, { status: 'completed' }))
      later(holdMs, () => beginNext(agent, conversation))
      return run
    },
    isHeld: (conversation, run) => conversation.held.some((input) => input.run === run),
    stop(agent, conversation) {
      const run = conversation.active
      if (!run || !isActive(run)) return []
      runs.finish(agent, conversation, run, { status: 'cancelled' })
      return [run.run_id]
    },
    finish(agent, conversation, run, outcome) {
      if (!isActive(run)) return
      Object.assign(run, outcome)
      conversation.active = null
      conversation.streamed = ''
      conversation.reasoning = null
      touch(conversation)
      publishRun(conversation, run)
      if (conversation.id === 'main') {
        agent.lastReplyAt = agent.updatedAt = new Date().toISOString()
        agent.preview = (run.text || outcome.error || agent.preview)
          .split('\n', 1)[0]!
          .replace(/[*_`#]/g, '')
          .slice(0, 140)
        agent.attention = outcome.status === 'failed' ? 'run_failed' : null
      }
      beginNext(agent, conversation)
    },
    dispose() {
      for (const timer of timers) clearTimeout(timer)
      timers.clear()
    },
  }
  return runs
}
