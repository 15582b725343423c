import type { PersonPrograms } from '../native/person-environment.ts'
import { type CodexConnection, startCodex } from './connection.ts'
import type { CodexTraces } from './traces.ts'

/** While it lives, the person's own Codex cannot open the conversations that it has open. */
const idleLimitMs = 30_000

/** There is no such program on this computer. */
export class MissingProgram extends Error {
  override readonly name = 'MissingProgram'
}

export interface CodexServer {
  /** Lends the one process that all conversations share. */
  use<T>(work: (codex: CodexConnection) => Promise<T>): Promise<T>
  /** Starts anew for the next one: a running Codex does not notice that the person has signed in. */
  renew(): void
  /** Lets go of every conversation, unless somebody works with it: then nothing happens, and it gives false. */
  release(): Promise<boolean>
  /** False when the process is still there. Who works with it loses it. */
  close(): Promise<boolean>
}

interface Lent {
  readonly connection: Promise<CodexConnection>
  users: number
  isStale: boolean
  idle?: NodeJS.Timeout
}

export function createCodexServer(programs: PersonPrograms, traces: CodexTraces): CodexServer {
  let current: Lent | null = null
  let closing: Promise<boolean> = Promise.resolve(true)

  async function start(): Promise<CodexConnection> {
    // Its successor could not open the same conversations before.
    await closing
    const program = await programs.find('codex')
    if (!program) throw new MissingProgram('Codex is not installed')
    await traces.clear()
    return startCodex(program)
  }

  function close(lent: Lent): Promise<boolean> {
    if (current === lent) current = null
    clearTimeout(lent.idle)
    closing = (async () => {
      const connection = await lent.connection.catch(() => null)
      const isGone = (await connection?.close()) ?? true
      if (isGone) await traces.clear()
      return isGone
    })()
    return closing
  }

  function lend(): Lent {
    if (current) return current
    const lent: Lent = { connection: start(), users: 0, isStale: false }
    current = lent
    const forget = () => {
      clearTimeout(lent.idle)
      if (current === lent) current = null
    }
    lent.connection.then(({ ended }) => ended.then(forget), forget)
    return lent
  }

  return {
    async use(work) {
      const lent = lend()
      lent.users++
      clearTimeout(lent.idle)
      try {
        return await work(await lent.connection)
      } finally {
        lent.users--
        if (lent.users === 0 && current === lent) {
          if (lent.isStale) void close(lent)
          else lent.idle = setTimeout(() => void close(lent), idleLimitMs)
        }
      }
    },
    renew() {
      if (current) current.isStale = true
    },
    release: async () => (current && current.users > 0 ? false : current ? close(current) : closing),
    close: () => (current ? close(current) : closing),
  }
}
