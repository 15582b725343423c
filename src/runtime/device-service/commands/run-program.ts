import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { constants } from 'node:os'
import type { Readable } from 'node:stream'
import { pause } from '#shared/clock.ts'

export interface ProgramRun {
  /** Absolute, so that the shell takes it for nothing of its own. */
  readonly program: string
  readonly args: readonly string[]
  readonly folder: string
  readonly environment: NodeJS.ProcessEnv
  readonly input?: string
  readonly limitMs: number
  readonly signal: AbortSignal
}

export interface ProgramResult {
  readonly exitCode: number
  readonly stdout: string
  readonly stderr: string
  /** Of a longer output only the end is here. */
  readonly truncated: boolean
  readonly timedOut: boolean
}

const mostOutput = 64 * 1024
/** A program that left its group may hold the output open for ever. */
const outputClosesMs = 500

/**
 * Ends the whole process group as soon as the pipe on 3 closes, however this process ends. The program itself gets its
 * arguments unchanged, and not the pipe.
 */
const guarded = '(read _ <&3; kill -KILL 0) >/dev/null 2>&1 & exec 3<&-; "$@"'

function keepEnd(stream: Readable) {
  const chunks: Buffer[] = []
  let length = 0
  let isCut = false
  stream.on('data', (chunk: Buffer) => {
    chunks.push(chunk)
    length += chunk.length
    while (length - chunks[0]!.length >= mostOutput) {
      length -= chunks.shift()!.length
      isCut = true
    }
  })
  return () => ({ text: Buffer.concat(chunks).subarray(-mostOutput).toString(), isCut: isCut || length > mostOutput })
}

const exitCodeOf = ({ exitCode, signalCode }: ChildProcess): number =>
  exitCode ?? 128 + (signalCode ? constants.signals[signalCode] : 0)

/** Runs a program to its end, with everything that it starts. Rejects with the signal's reason when that fires first. */
export async function runProgram({
  program,
  args,
  folder,
  environment,
  input,
  limitMs,
  signal,
}: ProgramRun): Promise<ProgramResult> {
  signal.throwIfAborted()
  const child = spawn('/bin/sh', ['-c', guarded, 'sh', program, ...args], {
    cwd: folder,
    env: environment,
    detached: true,
    stdio: [input === undefined ? 'ignore' : 'pipe', 'pipe', 'pipe', 'pipe'],
  })
  const [, stdout, stderr, guard] = child.stdio as unknown as [null, Readable, Readable, Readable]
  guard.on('error', () => undefined)
  // It may end without reading it.
  child.stdin?.on('error', () => undefined).end(input)
  const end = () => guard.destroy()
  const closed = once(child, 'close').catch(() => undefined)
  const output = keepEnd(stdout)
  const errors = keepEnd(stderr)
  let timedOut = false
  const timer = setTimeout(() => {
    timedOut = true
    end()
  }, limitMs)
  signal.addEventListener('abort', end, { once: true })
  try {
    await once(child, 'exit')
    // What it left running in its group ends with it.
    end()
    await Promise.race([closed, pause(outputClosesMs)])
  } finally {
    clearTimeout(timer)
    signal.removeEventListener('abort', end)
    for (const stream of [stdout, stderr, guard]) stream.destroy()
  }
  signal.throwIfAborted()
  const [out, error] = [output(), errors()]
  return {
    exitCode: exitCodeOf(child),
    stdout: out.text,
    stderr: error.text,
    truncated: out.isCut || error.isCut,
    timedOut,
  }
}
