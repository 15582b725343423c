import { realpathSync } from 'node:fs'
import { realpath } from 'node:fs/promises'
import { isAbsolute } from 'node:path'
import { hasAtMostBytes, isBlank, isObject, type JsonObject } from '#shared/checks.ts'
import { parseJson } from '#shared/readers.ts'
import { writeOutHidden } from '#shared/written-out.ts'
import { readComputerRequest } from '#machine/computer-driver.ts'
import { controlPurpose, hasExactly, invocationHash, type NativeInvocation } from '#machine/device/binding.ts'
import { assertSameFolder, type Authority, type FolderAuthority, type MachineAuthorities } from './authority.ts'
import {
  findRoot,
  isRule,
  isSameRule,
  type LocalPermissions,
  type LocalRoot,
  mostRules,
  type RememberedRule,
  renumbered,
} from '#machine/device/local-permissions.ts'
import { assertInside, contains } from './project-reach.ts'
import type { PermissionState } from './store.ts'

/** Who asks for a command, and what the cloud has granted them. Members as they arrive. */
export interface AdmissionRecord {
  readonly organization_id: string
  readonly device_id: string
  readonly native_device_id: string
  readonly pairing_generation: number
  readonly environment: string
  readonly channel: string
  readonly capability: string
  readonly invocation_id: string
  readonly command: string
  readonly request_hash: string
  readonly principal_id: string
  readonly agent_id: string
  readonly grant_id: string
  readonly grant_revision: number
  readonly kind?: string
  readonly local_machine_required?: boolean
  readonly control_purpose?: string
}

export interface LocalAdmission extends FolderAuthority {
  /** Where the command works, without links on the way. */
  readonly folder: string
  /** The person need not be asked: they allowed it before, or for the whole machine. Changes when they do so later. */
  readonly remembered: boolean
  /** Looks only, and runs nothing. */
  readonly preparation: boolean
  /** What the person is shown. */
  readonly request: string
  remember(): Promise<void>
}

const isFor = ({ binding }: LocalPermissions, admission: AdmissionRecord): boolean =>
  binding.organizationId === admission.organization_id &&
  binding.deviceId === admission.device_id &&
  binding.nativeDeviceId === admission.native_device_id &&
  binding.pairingGeneration === admission.pairing_generation &&
  binding.environment === admission.environment &&
  binding.channel === admission.channel

const namesInvocation = (admission: AdmissionRecord, invocation: NativeInvocation): boolean =>
  admission.native_device_id === invocation.nodeId &&
  admission.invocation_id === invocation.id &&
  admission.command === invocation.command &&
  admission.request_hash === invocationHash(invocation)

function readHarnessInput(text: string): JsonObject {
  const failure = new Error('Invalid local harness input')
  if (!hasAtMostBytes(text, 65_536)) throw failure
  const input = parseJson(text)
  const isValid =
    isObject(input) &&
    hasExactly(input, ['prompt', 'cwd']) &&
    typeof input.prompt === 'string' &&
    !isBlank(input.prompt) &&
    hasAtMostBytes(input.prompt, 65_536) &&
    typeof input.cwd === 'string' &&
    isAbsolute(input.cwd) &&
    hasAtMostBytes(input.cwd, 4096) &&
    !input.cwd.includes('\0')
  if (!isValid) throw failure
  return input
}

function readWork(text: string, longest = 4096): JsonObject {
  if (!hasAtMostBytes(text, longest)) throw new Error('Local request is too large for approval')
  const parameters = parseJson(text || '{}')
  if (!isObject(parameters)) throw new Error('Invalid local request')
  return parameters
}

/** In bytes: more than the message box takes. */
const longestMessage = 1024 * 1024

/** What a command needs of the person and of the cloud's grant. */
interface CommandRule {
  readonly capability: 'computer' | 'harnesses' | 'processes'
  /** Only where the person has allowed the whole machine. */
  readonly isMachineOnly?: boolean
  /** Runs nothing, so nobody is asked. */
  readonly isLook?: boolean
  /** What the person is asked to allow, where the parameters do not say it. */
  readonly action?: string
  /** Reads what it is to do in one folder. Without it the command concerns the machine as a whole. */
  readonly read?: (text: string) => JsonObject
}

interface FolderRule extends CommandRule {
  readonly read: (text: string) => JsonObject
}

const inFolder = { capability: 'processes', read: readWork } as const
const look = { ...inFolder, isLook: true } as const
const harness = { capability: 'harnesses', isMachineOnly: true, read: readHarnessInput } as const
const worker = { capability: 'harnesses', isMachineOnly: true } as const

export const computerCommand = 'embedded.quillmar.computer.run.v1'
const systemRules = { 'system.which': look, 'system.run.prepare': look, 'system.run': inFolder } as const
/** In a conversation with Codex, which works in a folder of its own. */
const threadRules = {
  'threads.adopt': { ...inFolder, action: 'Take part in a Codex conversation and read it' },
  'threads.read': look,
  'threads.rename': { ...inFolder, action: 'Rename a Codex conversation' },
  'threads.archive': { ...inFolder, action: 'Archive a Codex conversation' },
  'threads.unarchive': { ...inFolder, action: 'Bring back an archived Codex conversation' },
  // Whoever leaves, or stops, needs no yes.
  'threads.release': look,
  'threads.end': look,
  'turns.start': {
    ...inFolder,
    action: 'Have Codex work on a message',
    read: (text: string) => readWork(text, longestMessage),
  },
  'turns.interrupt': look,
} as const

export type SystemCommand = keyof typeof systemRules
export type ThreadCommand = keyof typeof threadRules
export const isThreadCommand = (command: string): command is ThreadCommand => Object.hasOwn(threadRules, command)

const rules = new Map<string, CommandRule>(
  Object.entries({
    ...systemRules,
    ...threadRules,
    [computerCommand]: { capability: 'computer', isMachineOnly: true },
    'worker.launch.v1': worker,
    'worker.status.v1': worker,
    'worker.workspace.exec.v1': { capability: 'processes', isMachineOnly: true },
    'embedded.quillmar.codex.run.v1': harness,
    'embedded.quillmar.mivet.run.v1': harness,
    'embedded.quillmar.claude.run.v1': harness,
  }),
)
const unknownCommand: CommandRule = {
  capability: 'processes',
  read() {
    throw new Error('Unsupported local request')
  },
}

const outside = 'The working folder is outside your selected projects'

/** A link on the way to the folder may lead elsewhere by now. */
function assertSameWay(named: string, folder: string): void {
  let now: string | null = null
  try {
    now = realpathSync(named)
  } catch {
    // Gone, which is a change too.
  }
  if (now !== folder) throw new Error('The selected project folder changed')
}

export interface Admissions {
  workerControlAuthority(invocation: NativeInvocation, admission: AdmissionRecord): Promise<Authority>
  /** `folder` of a conversation, which the request does not name. */
  inspect(invocation: NativeInvocation, admission: AdmissionRecord, folder?: string): Promise<LocalAdmission>
}

/** Decides whether a command from the cloud may run here, and how far it reaches. */
export function createAdmissions(state: PermissionState, authorities: MachineAuthorities): Admissions {
  function ruleFor(root: LocalRoot, admission: AdmissionRecord): RememberedRule {
    const { principal_id: principal, agent_id: agent, grant_id: grant, grant_revision: revision, command } = admission
    const rule = { root: root.path, principal, agent, grant, revision }
    return isThreadCommand(command) ? { ...rule, command } : rule
  }

  function isRemembered(root: LocalRoot, admission: AdmissionRecord): boolean {
    const rule = ruleFor(root, admission)
    // Whoever may run every command may also do what less is needed for.
    return state.current()?.rules.some((kept) => isSameRule({ ...rule, ...kept }, rule)) ?? false
  }

  function workingFolder(command: string, parameters: JsonObject, record: LocalPermissions): string {
    const hasMachine = record.access === 'machine'
    const folder =
      command === 'system.which'
        ? record.roots[0]?.path
        : hasMachine && parameters.cwd === undefined
          ? process.cwd()
          : parameters.cwd
    if (typeof folder !== 'string' || !isAbsolute(folder)) throw new Error('A selected project folder is required')
    return folder
  }

  async function chooseRoot(folder: string, record: LocalPermissions, admission: AdmissionRecord): Promise<LocalRoot> {
    if (record.access === 'machine') {
      const root = await findRoot(folder)
      if (!root) throw new Error('Choose a working directory')
      return root
    }
    const around = record.roots.filter(({ path }) => contains(path, folder))
    const root = around.find((one) => isRemembered(one, admission)) ?? around[0]
    if (!root) throw new Error(outside)
    return renumbered(root)
  }

  async function checkPlan({ systemRunPlan: plan }: JsonObject, folder: string): Promise<void> {
    if (!isObject(plan)) return
    const planned = typeof plan.cwd === 'string' ? await realpath(plan.cwd).catch(() => null) : null
    if (planned !== folder) throw new Error('Native command plan changed its working folder')
  }

  async function admitMachineCommand(
    { command, paramsJSON }: NativeInvocation,
    { binding }: LocalPermissions,
  ): Promise<LocalAdmission> {
    const isComputer = command === computerCommand
    if (isComputer) readComputerRequest(paramsJSON ?? '')
    const authority = await (isComputer ? authorities.computerAuthority : authorities.machineAuthority)(binding)
    return {
      ...authority,
      folder: authority.root.path,
      remembered: true,
      preparation: false,
      request: command,
      remember: async () => authority.assertCurrent(),
    }
  }

  async function admitFolderCommand(
    { command, paramsJSON }: NativeInvocation,
    { read, action, isLook = false }: FolderRule,
    admission: AdmissionRecord,
    record: LocalPermissions,
    threadFolder: string | undefined,
  ): Promise<LocalAdmission> {
    const parameters = read(paramsJSON ?? '')
    const signal = state.signalOf('root')
    const named = threadFolder ?? workingFolder(command, parameters, record)
    // Who may not look outside is not told what there is.
    const folder = await realpath(named).catch((error: Error) => {
      throw record.access === 'machine' ? error : new Error(outside)
    })
    const root = Object.freeze(await chooseRoot(folder, record, admission))
    await checkPlan(parameters, folder)
    if (isLook && record.access !== 'machine') await assertInside(root, folder, parameters)
    const wanted = writeOutHidden(JSON.stringify(parameters, null, 2))
    const assertCurrent = () => {
      signal.throwIfAborted()
      assertSameFolder(root, 'The selected project folder changed')
      assertSameWay(named, folder)
    }
    assertCurrent()
    const rule = ruleFor(root, admission)
    // Kept, it would make everything that the person allowed unreadable.
    if (!isRule(rule)) throw new Error('Local request binding changed')
    return {
      root,
      folder,
      signal,
      assertCurrent,
      get remembered() {
        return record.access === 'machine' || isRemembered(root, admission)
      },
      preparation: isLook,
      request: action ? `${action}\n\n${wanted}` : wanted,
      async remember() {
        assertCurrent()
        const now = state.current()!
        // Those for an older revision of the grant match nothing any more.
        const others = now.rules.filter((other) => !isSameRule({ ...other, revision: rule.revision }, rule))
        if (others.length >= mostRules) throw new Error('Local permission history is full')
        await state.replace({ ...now, rules: [...others, rule] }, async () => assertCurrent())
      },
    }
  }

  return {
    async workerControlAuthority(invocation, admission) {
      state.assertOpen()
      const record = state.current()
      const purpose = controlPurpose(invocation.command)
      const isBound =
        record !== null &&
        isFor(record, admission) &&
        admission.kind === 'worker_control' &&
        admission.local_machine_required === true &&
        purpose !== undefined &&
        admission.control_purpose === purpose &&
        namesInvocation(admission, invocation)
      if (!isBound) throw new Error('Local worker control binding changed')
      return purpose === 'cleanup'
        ? authorities.workerCleanupAuthority(record.binding)
        : authorities.machineAuthority(record.binding)
    },
    async inspect(invocation, admission, folder) {
      state.assertOpen()
      const record = state.current()
      const rule = rules.get(invocation.command) ?? unknownCommand
      const isAllowed =
        !state.isConfiguring &&
        record !== null &&
        record.roots.length > 0 &&
        isFor(record, admission) &&
        admission.capability === rule.capability &&
        (record.access === 'machine' || !rule.isMachineOnly)
      if (!isAllowed) throw new Error('Local tasks are not allowed for this computer')
      if (!namesInvocation(admission, invocation)) throw new Error('Local request binding changed')
      const { read } = rule
      return read
        ? admitFolderCommand(invocation, { ...rule, read }, admission, record, folder)
        : admitMachineCommand(invocation, record)
    },
  }
}
