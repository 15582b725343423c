import { isObject, type JsonObject } from '#shared/checks.ts'
import { parseJson } from '#shared/readers.ts'
import { invocationHash } from '#machine/device/binding.ts'
import type { FinalState, OperationBinding, OperationJournal, OperationScope } from '#machine/device/journal.ts'
import type { PersonPrograms } from '../local-host/native/person-environment.ts'
import { type Admissions, computerCommand, isThreadCommand } from './permissions/admission.ts'
import type { Approvals, Question } from './approvals.ts'
import type { DeviceWork, Outlasts, WorkReport } from './cloud/work.ts'
import type { RelayThreads } from './codex/relay-threads.ts'
import type { CodingTools } from './commands/coding-tools.ts'
import type { Screen } from './commands/screen.ts'
import { type PreparedCommand, systemCommands } from './commands/system-commands.ts'

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error))

function parametersOf({ invocation: { paramsJSON } }: DeviceWork): JsonObject {
  const parameters = parseJson(paramsJSON || '{}')
  if (!isObject(parameters)) throw new Error('Invalid local request')
  return parameters
}

/** Carries out what the cloud asks: once at most, only as far as the person allows, and never without a report. */
export function createOperations(
  journal: OperationJournal,
  admissions: Admissions,
  approvals: Approvals,
  threads: RelayThreads,
  tools: CodingTools,
  screen: Screen,
  programs: PersonPrograms,
) {
  function prepareCommand(work: DeviceWork): PreparedCommand {
    const { command } = work.invocation
    if (isThreadCommand(command)) return threads.prepare(command, work, parametersOf(work))
    if (command === computerCommand) return screen.prepare(work, parametersOf(work))
    const task = tools.prepare(command, parametersOf(work))
    if (task) return task
    const prepare = systemCommands.get(command)
    if (!prepare) throw new Error('This computer does not offer this kind of work')
    return prepare(parametersOf(work), programs)
  }

  /** The cloud asks again when it got no report, as after a crash. */
  function reportAgain(operation: OperationBinding): WorkReport | null {
    if (!journal.get(operation)) return null
    const { state } = journal.accept(operation).receipt
    if (state === 'accepted' || state === 'running') throw new Error('This operation is running already')
    return { state, error: 'The device service ended before it could report the result' }
  }

  function finish(operation: OperationBinding, state: FinalState): void {
    try {
      journal.finish(operation, state)
    } catch (error) {
      // The cloud still hears how it went, and the next start settles the entry.
      console.error(error)
    }
  }

  async function reportOf(
    command: () => ReturnType<PreparedCommand>,
    signal: AbortSignal,
  ): Promise<WorkReport & { readonly state: FinalState }> {
    try {
      const result = await command()
      return result.timedOut
        ? { state: 'failed', result, error: 'The command took too long and was ended' }
        : { state: 'completed', result }
    } catch (error) {
      return { state: signal.aborted ? 'cancelled' : 'failed', error: messageOf(error) }
    }
  }

  async function run(
    operation: OperationBinding,
    command: () => ReturnType<PreparedCommand>,
    signal: AbortSignal,
  ): Promise<WorkReport> {
    journal.accept(operation)
    journal.start(operation)
    const report = await reportOf(command, signal)
    finish(operation, report.state)
    return report
  }

  async function carryOut(
    scope: OperationScope,
    work: DeviceWork,
    ending: AbortSignal,
    outlasts: Outlasts,
  ): Promise<WorkReport> {
    const { invocation, admission: asked } = work
    const operation = {
      ...scope,
      // An earlier registration of this computer may have begun it.
      pairingGeneration: asked.pairing_generation,
      operationId: work.operation_id,
      invocationId: invocation.id,
      requestHash: invocationHash(invocation),
    }
    const known = reportAgain(operation)
    if (known) return known
    // Until the person has decided anew, what they allowed an earlier registration is still stored.
    if (asked.device_id !== scope.deviceId || asked.pairing_generation !== scope.pairingGeneration)
      throw new Error('Local tasks are not allowed for this computer')

    // It may ask a slow login shell, and nothing slow may come between the look at the folder and the command in it.
    if (systemCommands.has(invocation.command)) await programs.environment()
    const isInThread = isThreadCommand(invocation.command)
    const folder = isInThread ? await threads.folderOf(parametersOf(work)) : undefined
    const admission = await admissions.inspect(invocation, asked, folder)
    const command = prepareCommand(work)
    const signal = AbortSignal.any([ending, admission.signal])
    if (!admission.remembered && !admission.preparation) {
      const question: Question = {
        request: {
          principalId: asked.principal_id,
          principalName: work.principal_name,
          agentId: asked.agent_id,
          agentName: work.agent_name,
          root: admission.root.path,
          request: admission.request,
        },
        isAnswered: () => admission.remembered,
        remember: admission.remember,
      }
      await approvals.ask(question, signal)
    }
    admission.assertCurrent()
    const begin = () => command(admission.folder, signal, outlasts)
    // It may well come twice, and whoever may only look must not fill the journal that all others need.
    return admission.preparation ? reportOf(begin, signal) : run(operation, begin, signal)
  }

  return (scope: OperationScope, work: DeviceWork, ending: AbortSignal, outlasts: Outlasts): Promise<WorkReport> =>
    carryOut(scope, work, ending, outlasts).catch((error: unknown) => ({
      state: ending.aborted ? 'cancelled' : 'failed',
      error: messageOf(error),
    }))
}
