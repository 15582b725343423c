import { spawn } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import { type Dialogs, type FileChoice, NotAvailable } from '../contract.ts'
import { connectSessionBus } from './bus.ts'

type Question = { readonly signal?: AbortSignal } & (
  | { readonly kind: 'folder'; readonly title: string; readonly accept?: string; readonly multiple?: boolean }
  | { readonly kind: 'save'; readonly title: string; readonly defaultName: string }
  | ({ readonly kind: 'open' } & FileChoice)
)

/** Undefined when this way to ask is not there; null when the person cancelled. */
type Answer = readonly string[] | null | undefined

const patternsOf = ({ endings }: NonNullable<FileChoice['only']>) => endings.map((ending) => `*.${ending}`)

const portal = {
  service: 'org.freedesktop.portal.Desktop',
  path: '/org/freedesktop/portal/desktop',
  interface: 'org.freedesktop.portal.FileChooser',
}

/** Old disks hold names in other encodings, which no text of ours can carry. */
function pathOf(address: string): string {
  try {
    return fileURLToPath(address)
  } catch (cause) {
    throw new NotAvailable('The name of what you chose cannot be read here. Rename it and choose it again.', { cause })
  }
}

async function askPortal(question: Question): Promise<Answer> {
  const bus = await connectSessionBus().catch(() => null)
  if (!bus) return undefined
  try {
    const { Variant } = await import('dbus-native')
    const token = `quillmar_${crypto.randomUUID().replaceAll('-', '')}`
    const options: [string, InstanceType<typeof Variant>][] = [['handle_token', new Variant('s', token)]]
    if (question.kind === 'save') options.push(['current_name', new Variant('s', question.defaultName)])
    if (question.kind === 'folder') {
      options.push(['directory', new Variant('b', true)])
      if (question.accept) options.push(['accept_label', new Variant('s', question.accept)])
    }
    if (question.kind !== 'save' && question.multiple) options.push(['multiple', new Variant('b', true)])
    if (question.kind === 'open') {
      const { only } = question
      const filters = only && [[only.name, patternsOf(only).map((pattern) => [0, pattern])]]
      if (filters) options.push(['filters', new Variant('a(sa(us))', filters)])
    }
    const { promise: answer, resolve, reject } = Promise.withResolvers<readonly string[] | null>()
    answer.catch(() => undefined)
    bus.onEnded(() => reject(new Error('The file dialog was lost')))
    // The portal closes the dialog of whoever leaves.
    question.signal?.addEventListener('abort', () => resolve(null))
    try {
      await bus.call({ ...portal, interface: 'org.freedesktop.DBus.Peer' }, 'Ping')
      // Known beforehand, since the answer may come before the call returns.
      const request = `${portal.path}/request/${bus.name.replace(':', '').replaceAll('.', '_')}/${token}`
      await bus.watch({ path: request, interface: 'org.freedesktop.portal.Request' }, ({ member, body }) => {
        if (member !== 'Response') return
        const [code, { uris }] = body as [number, { uris?: string[] }]
        resolve(code === 0 && uris?.length ? uris : null)
      })
      if (question.signal?.aborted) return null
      const ask = question.kind === 'save' ? 'SaveFile' : 'OpenFile'
      await bus.call(portal, ask, 'ssa{sv}', ['', question.title, options])
    } catch {
      return undefined
    }
    const addresses = await answer
    return addresses && addresses.map(pathOf)
  } finally {
    bus.close()
  }
}

function runDialog(
  program: string,
  args: readonly string[],
  signal: AbortSignal | undefined,
  environment: Record<string, string> = {},
) {
  return new Promise<{ code: number | null; output: string } | null>((resolve) => {
    const child = spawn(program, args, {
      detached: true,
      stdio: ['ignore', 'pipe', 'ignore'],
      env: { ...process.env, ...environment },
      ...(signal && { signal }),
    })
    const chunks: Buffer[] = []
    child.stdout!.on('data', (chunk: Buffer) => chunks.push(chunk))
    child.once('error', () => resolve(null))
    child.once('close', (code) => resolve({ code, output: Buffer.concat(chunks).toString().replace(/\n$/, '') }))
  })
}

/** Both programs give each chosen path a line of its own. */
const pathsIn = (output: string) => output.split('\n').filter((path) => path !== '')

function zenityArguments(question: Question): readonly string[] {
  if (question.kind === 'save') return ['--save', `--filename=${question.defaultName}`]
  const only = question.kind === 'open' && question.only
  return [
    ...(question.kind === 'folder' ? ['--directory'] : []),
    ...(question.multiple ? ['--multiple', '--separator=\n'] : []),
    ...(only ? [`--file-filter=${only.name} | ${patternsOf(only).join(' ')}`] : []),
  ]
}

async function askZenity(question: Question): Promise<Answer> {
  const cancelled = 10
  const args = ['--file-selection', `--title=${question.title}`, ...zenityArguments(question)]
  const codes = { ZENITY_CANCEL: String(cancelled), ZENITY_ESC: String(cancelled) }
  const answer = await runDialog('zenity', args, question.signal, codes)
  if (answer?.code === 0) return pathsIn(answer.output)
  return answer?.code === cancelled ? null : undefined
}

function kdialogArguments(question: Question): readonly string[] {
  if (question.kind === 'folder') return ['--getexistingdirectory']
  if (question.kind === 'save') return ['--getsavefilename', question.defaultName]
  const { multiple, only } = question
  const filter = only ? ['.', `${only.name} (${patternsOf(only).join(' ')})`] : []
  return ['--getopenfilename', ...filter, ...(multiple ? ['--multiple', '--separate-output'] : [])]
}

async function askKdialog(question: Question): Promise<Answer> {
  const answer = await runDialog('kdialog', ['--title', question.title, ...kdialogArguments(question)], question.signal)
  if (answer?.code === 0) return pathsIn(answer.output)
  return answer?.code === 1 ? null : undefined
}

async function ask(question: Question): Promise<readonly string[] | null> {
  for (const way of [askPortal, askZenity, askKdialog]) {
    const answer = await way(question)
    if (question.signal?.aborted) return null
    if (answer !== undefined) return answer
  }
  throw new NotAvailable('No file dialog can be shown here: install the package "zenity".')
}

const askForOne = async (question: Question): Promise<string | null> => (await ask(question))?.[0] ?? null

export const dialogs: Dialogs = {
  chooseFolder: ({ title }) => askForOne({ kind: 'folder', title }),
  chooseFolders: (choice) => ask({ kind: 'folder', multiple: true, ...choice }),
  chooseFiles: (choice) => ask({ kind: 'open', ...choice }),
  chooseSavePath: ({ title, defaultName }) => askForOne({ kind: 'save', title, defaultName }),
}
