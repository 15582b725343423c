#!/usr/bin/env node
/**
 * Stands in for Claude Code, which its licence keeps from being installed for tests: plays the lines that its
 * documentation shows. What it was asked, and how it was started, lies beside it afterwards.
 */
import { spawn } from 'node:child_process'
import { appendFileSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

const home = process.env.HOME
const words = process.argv.slice(2)
if (words[0] === 'auth') process.exit(existsSync(join(home, 'signed-in')) ? 0 : 1)

const valueOf = (name) => (words.includes(name) ? words[words.indexOf(name) + 1] : undefined)
const question = JSON.parse(readFileSync(0, 'utf8'))
const said = question.message.content[0].text
appendFileSync(join(home, 'asked.jsonl'), `${JSON.stringify({ words, said, environment: process.env })}\n`)

const session_id = valueOf('--resume') ?? valueOf('--session-id')
const folder = join(home, '.claude', 'projects', process.cwd().replaceAll('/', '-'))
const file = join(folder, `${session_id}.jsonl`)
const tell = (line) => console.log(JSON.stringify({ ...line, session_id, parent_tool_use_id: null }))
const keep = (line) =>
  appendFileSync(file, `${JSON.stringify({ ...line, cwd: process.cwd(), sessionId: session_id })}\n`)
const stream = (event) => tell({ type: 'stream_event', event })

if (valueOf('--resume') && !existsSync(file)) process.exit(1)
mkdirSync(folder, { recursive: true })
tell({ type: 'system', subtype: 'init', cwd: process.cwd(), slash_commands: ['compact', 'review'] })
if (!existsSync(join(home, 'signed-in'))) {
  tell({ type: 'result', subtype: 'success', is_error: true, result: 'Please run /login' })
  process.exit(1)
}
keep({ type: 'user', message: { role: 'user', content: said } })

function say(id, text) {
  stream({ type: 'message_start', message: { id } })
  for (const piece of text.split(/(?<=\s)/)) {
    stream({ type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text: piece } })
  }
  const message = { id, role: 'assistant', content: [{ type: 'text', text }] }
  tell({ type: 'assistant', message })
  keep({ type: 'assistant', message })
}

say('one', 'Let me see.')
const use = { type: 'tool_use', id: 'tool', name: 'Bash', input: { command: 'ls' } }
tell({ type: 'assistant', message: { id: 'one', role: 'assistant', content: [use] } })
if (said.toLowerCase().endsWith('for ever')) {
  const left = spawn('sleep', ['600'], { stdio: 'ignore' })
  writeFileSync(join(home, 'waiting'), String(left.pid))
  process.on('SIGINT', () => process.exit(130))
  await new Promise((resolve) => setTimeout(resolve, 600_000))
}
const result = { type: 'tool_result', tool_use_id: 'tool', content: 'a', is_error: true }
tell({ type: 'user', message: { role: 'user', content: [result] } })
say('two', `You said: ${said}`)
tell({ type: 'result', subtype: 'success', is_error: false, result: 'done' })
