import { realpathSync } from 'node:fs'
import { realpath } from 'node:fs/promises'
import { isAbsolute, relative, sep } from 'node:path'
import { hasAtMostBytes, isBlank, isObject, type JsonObject } from '#shared/checks.ts'
import { writeOutHidden } from '#shared/written-out.ts'
import { controlPurpose, hasExactly, invocationHash, type NativeInvocation } from '#machine/device/binding.ts'
import { assertSameFolder, type Authority, type FolderAuthority, type MachineAuthorities } from './authority.ts'
import {
  findRoot,
  isRule,
  isSameRule,
  type LocalPermissions,
  type LocalRoot,
  mostRules,
} from '#machine/device/local-permissions.ts'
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

const computerCommand = 'embedded.quillmar.computer.run.v1'
const workerHarnessCommands = ['worker.launch.v1', 'worker.status.v1']
const workerCommands = [...workerHarnessCommands, 'worker.workspace.exec.v1']
const harnessCommands = ['codex', 'mivet', 'claude'].map((name) => `embedded.quillmar.${name}.run.v1`)
const systemCommands = ['system.which', 'system.run.prepare', 'system.run']
/** In a conversation with Codex, which works in a folder of its own. */
export const threadCommands: readonly string[] = ['threads.adopt', 'threads.read', 'turns.start']
const lookingCommands = ['system.which', 'system.run.prepare', 'threads.read']

function capabilityOf(command: string): string {
  if (command === computerCommand) return 'computer'
  return [...workerHarnessCommands, ...harnessCommands].includes(command) ? 'harnesses' : 'processes'
}

const isMachineOnly = (command: string) => [computerCommand, ...workerCommands, ...harnessCommands].includes(command)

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

function checkComputerRequest(text: string): void {
  const request: unknown = hasAtMostBytes(text, 32_768) ? JSON.parse(text) : null
  const isClose = isObject(request) && request.operation === 'close' && hasExactly(request, ['operation'])
  if (isClose) return
  const isKnown =
    isObject(request) &&
    hasExactly(request, ['operation', 'input']) &&
    (request.operation === 'snapshot' || request.operation === 'act') &&
    isObject(request.input)
  if (!isKnown) throw new Error('Invalid local computer request')
  const input = request.input as JsonObject
  if (Object.hasOwn(input, 'executionId')) {
    throw new Error('Computer execution identity is selected by the admitted run')
  }
  if (request.operation === 'act' && input.action === 'start_recording') {
    throw new Error('Recording needs a managed recording lifetime')
  }
}

function readHarnessInput(text: string): JsonObject {
  const failure = new Error('Invalid local harness input')
  if (!hasAtMostBytes(text, 65_536)) throw failure
  let input: unknown
  try {
    input = JSON.parse(text)
  } catch {
    throw failure
  }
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
  return input as JsonObject
}

function readParameters(command: string, text: string): JsonObject {
  if (harnessCommands.includes(command)) return readHarnessInput(text)
  if (![...systemCommands, ...threadCommands].includes(command)) throw new Error('Unsupported local request')
  if (!hasAtMostBytes(text, 4096)) throw new Error('Local request is too large for approval')
  let parameters: unknown
  try {
    parameters = JSON.parse(text || '{}')
  } catch {
    parameters = null
  }
  if (!isObject(parameters)) throw new Error('Invalid local request')
  return parameters
}

function contains(root: string, path: string): boolean {
  const inside = relative(root, path)
  return !isAbsolute(inside) && inside !== '..' && !inside.startsWith(`..${sep}`)
}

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
  function ruleFor(root: LocalRoot, admission: AdmissionRecord) {
    const { principal_id: principal, agent_id: agent, grant_id: grant, grant_revision: revision } = admission
    return { root: root.path, principal, agent, grant, revision }
  }

  const isRemembered = (root: LocalRoot, admission: AdmissionRecord) =>
    state.current()?.rules.some((rule) => isSameRule(rule, ruleFor(root, admission))) ?? false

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
    if (!root) throw new Error('The working folder is outside your selected projects')
    return root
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
    if (isComputer) checkComputerRequest(paramsJSON ?? '')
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
    admission: AdmissionRecord,
    record: LocalPermissions,
    threadFolder: string | undefined,
  ): Promise<LocalAdmission> {
    const parameters = readParameters(command, paramsJSON ?? '')
    const signal = state.signalOf('root')
    const named = threadFolder ?? workingFolder(command, parameters, record)
    const folder = await realpath(named)
    const root = Object.freeze(await chooseRoot(folder, record, admission))
    await checkPlan(parameters, folder)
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
      preparation: lookingCommands.includes(command),
      request: writeOutHidden(JSON.stringify(parameters, null, 2)),
      async remember() {
        assertCurrent()
        const now = state.current()!
        const others = now.rules.filter((other) => !isSameRule(other, rule))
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
      const { command } = invocation
      const isAllowed =
        !state.isConfiguring &&
        record !== null &&
        record.roots.length > 0 &&
        isFor(record, admission) &&
        admission.capability === capabilityOf(command) &&
        (record.access === 'machine' || !isMachineOnly(command))
      if (!isAllowed) throw new Error('Local tasks are not allowed for this computer')
      if (!namesInvocation(admission, invocation)) throw new Error('Local request binding changed')
      const isMachineCommand = command === computerCommand || workerCommands.includes(command)
      return isMachineCommand
        ? admitMachineCommand(invocation, record)
        : admitFolderCommand(invocation, admission, record, folder)
    },
  }
}
