import { randomInt, randomUUID } from 'node:crypto'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { echo, startModelServer } from '#runtime/testing/model-server.ts'
import type { LocalHostAnswer, LocalHostInput, LocalHostMethod } from '#shared/local-agents/methods.ts'
import type { LocalOperation } from '#shared/local-agents/records.ts'
import type { Application } from './support/application.ts'
import { buildSharedHouse, call } from './support/house.ts'

const total = Number(process.env.QUILLMAR_SOAK_COUNT ?? 100)
const windows = 4

/** Sends through the real window while its core and the host are killed, and gives what had to happen and what did. */
async function runTurns(count: number) {
  const house = await buildSharedHouse()
  const model = await startModelServer((question) => ({ ...echo(question), everyMs: 5 }))
  let application: Application = await house.start()
  await call(application, 'signIn')
  const kills = { host: 0, core: 0 }

  /** Again until there is an answer, as the page does. */
  async function ask<Method extends LocalHostMethod>(method: Method, input?: LocalHostInput<Method>) {
    for (;;) {
      const answer = await call(application, 'localAgents.request', method, input).catch(() => null)
      if (answer !== null && !(typeof answer === 'object' && 'failed' in answer))
        return answer as LocalHostAnswer<Method>
      await pause(50)
    }
  }

  async function killSomething(): Promise<void> {
    await pause(randomInt(300))
    if (randomInt(3) > 0) {
      const { pid } = await ask('hello')
      process.kill(pid, 'SIGKILL')
      kills.host++
      return
    }
    await application.kill()
    kills.core++
    application = await house.start()
  }

  async function wholeHistory(threadId: string): Promise<readonly LocalOperation[]> {
    let { operations, next } = await ask('history', { threadId })
    while (next !== null) {
      const older = await ask('history', { threadId, before: next })
      operations = [...older.operations, ...operations]
      next = older.next
    }
    return operations
  }

  try {
    const { id: inferenceConnectionId } = await ask('saveInference', {
      ...{ mode: 'offline', endpoint: model.endpoint, model: 'echo' },
    })
    const agent = await ask('saveAgent', {
      ...{ name: 'Ada', folder: '/tmp', runtime: { kind: 'openclaw', inferenceConnectionId, model: 'echo' } },
    })
    const { id: threadId } = await ask('createThread', { agentId: agent.id })
    const sent: string[] = []
    for (let turn = 1; turn <= count; turn++) {
      const text = `Turn ${turn} of ${count}`
      sent.push(text)
      const killed = turn % 5 === 0 ? killSomething() : null
      await ask('submit', { threadId, operationId: randomUUID(), text, attachments: [] })
      await killed
    }
    let turns = await wholeHistory(threadId)
    while (turns.some(({ status }) => status === 'queued' || status === 'running')) {
      await pause(200)
      turns = await wholeHistory(threadId)
    }
    const asked = model.questions.map(({ body }) => body.input.at(-1)!.content)
    return { sent, kills, turns, asked }
  } finally {
    await house.close()
    await model.close()
  }
}

test(`${total} turns of Local agents are taken once, and no model is asked twice, whatever is killed`, async () => {
  const start = performance.now()
  const runs = await Promise.all(Array.from({ length: windows }, () => runTurns(Math.ceil(total / windows))))
  for (const { sent, kills, turns, asked } of runs) {
    const completed = turns.filter(({ status }) => status === 'completed').length
    console.log(`${turns.length} turns, ${completed} completed, ${asked.length} questions`, kills)
    expect(turns.map(({ text }) => text)).toEqual(sent)
    expect(new Set(turns.map(({ status }) => status)).isSubsetOf(new Set(['completed', 'interrupted']))).toBe(true)
    expect(new Set(asked).size).toBe(asked.length)
  }
  console.log(`${((performance.now() - start) / 60_000).toFixed(1)} minutes`)
})
