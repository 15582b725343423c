import { spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { fileURLToPath } from 'node:url'
import { type Dialogs, NotAvailable } from '../contract.ts'
import { connectSessionBus } from './bus.ts'

interface Question {
  readonly title: string
  /** Asks for a place to save a file with this name; else for a folder. */
  readonly defaultName?: string
}

/** Undefined when this way to ask is not there; null when the person cancelled. */
type Answer = string | null | undefined

const portal = {
  service: 'org.freedesktop.portal.Desktop',
  path: '/org/freedesktop/portal/desktop',
  interface: 'org.freedesktop.portal.FileChooser',
}

async function askPortal({ title, defaultName }: Question): Promise<Answer> {
  const bus = await connectSessionBus().catch(() => null)
  if (!bus) return undefined
  try {
    const { Variant } = await import('dbus-native')
    const token = `quillmar_${randomUUID().replaceAll('-', '')}`
    const isSave = defaultName !== undefined
    const options = [
      ['handle_token', new Variant('s', token)],
      isSave ? ['current_name', new Variant('s', defaultName)] : ['directory', new Variant('b', true)],
    ]
    const { promise: answer, resolve, reject } = Promise.withResolvers<string | null>()
    answer.catch(() => undefined)
    bus.onEnded(() => reject(new Error('The file dialog was lost')))
    try {
      await bus.call({ ...portal, interface: 'org.freedesktop.DBus.Peer' }, 'Ping')
      // Known beforehand, since the answer may come before the call returns.
      const request = `${portal.path}/request/${bus.name.replace(':', '').replaceAll('.', '_')}/${token}`
      await bus.watch({ path: request, interface: 'org.freedesktop.portal.Request' }, ({ member, body }) => {
        if (member !== 'Response') return
        const [code, { uris }] = body as [number, { uris?: string[] }]
        resolve(code === 0 && uris?.[0] !== undefined ? fileURLToPath(uris[0]) : null)
      })
      await bus.call(portal, isSave ? 'SaveFile' : 'OpenFile', 'ssa{sv}', ['', title, options])
    } catch {
      return undefined
    }
    return await answer
  } finally {
    bus.close()
  }
}

function runDialog(program: string, args: readonly string[], environment: Record<string, string> = {}) {
  return new Promise<{ code: number | null; output: string } | null>((resolve) => {
    const child = spawn(program, args, {
      detached: true,
      stdio: ['ignore', 'pipe', 'ignore'],
      env: { ...process.env, ...environment },
    })
    const chunks: Buffer[] = []
    child.stdout!.on('data', (chunk: Buffer) => chunks.push(chunk))
    child.once('error', () => resolve(null))
    child.once('close', (code) => resolve({ code, output: Buffer.concat(chunks).toString().replace(/\n$/, '') }))
  })
}

async function askZenity({ title, defaultName }: Question): Promise<Answer> {
  const cancelled = 10
  const kind = defaultName === undefined ? ['--directory'] : ['--save', `--filename=${defaultName}`]
  const answer = await runDialog('zenity', ['--file-selection', `--title=${title}`, ...kind], {
    ZENITY_CANCEL: String(cancelled),
    ZENITY_ESC: String(cancelled),
  })
  if (answer?.code === 0) return answer.output
  return answer?.code === cancelled ? null : undefined
}

async function askKdialog({ title, defaultName }: Question): Promise<Answer> {
  const kind = defaultName === undefined ? ['--getexistingdirectory'] : ['--getsavefilename', defaultName]
  const answer = await runDialog('kdialog', ['--title', title, ...kind])
  if (answer?.code === 0) return answer.output
  return answer?.code === 1 ? null : undefined
}

async function ask(question: Question): Promise<string | null> {
  for (const way of [askPortal, askZenity, askKdialog]) {
    const answer = await way(question)
    if (answer !== undefined) return answer
  }
  throw new NotAvailable('No file dialog can be shown here: install the package "zenity".')
}

export const dialogs: Dialogs = {
  chooseFolder: ({ title }) => ask({ title }),
  chooseSavePath: ({ title, defaultName }) => ask({ title, defaultName }),
}
