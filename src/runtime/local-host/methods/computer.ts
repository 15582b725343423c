import type { LocalHostInput } from '#shared/local-agents/methods.ts'
import { filledText, nullOr, readWhen, recordOf } from '#shared/readers.ts'
import type { Host } from '../host.ts'
import { Refusal, required } from '../refusal.ts'
import { type MethodHandlers, taking } from './method.ts'

type ComputerMethod =
  | 'openClawComputer'
  | 'openClawComputerReadiness'
  | 'setOpenClawComputer'
  | 'configureMacOpenClawComputer'

type Configuration = LocalHostInput<'configureMacOpenClawComputer'>

const readThread = recordOf<LocalHostInput<'openClawComputer'>>({ threadId: filledText }, {})
const readEndpoint = recordOf<NonNullable<Configuration['endpoint']>>(
  { v: readWhen((value): value is 1 => value === 1), socketPath: filledText, binaryPath: filledText },
  {},
)
const readConfiguration = recordOf<Configuration>(
  { endpoint: nullOr(readEndpoint) },
  { threadId: filledText, socketPath: filledText },
)

const readinessLimitMs = 30_000

/** Whether conversations may see and operate the screen. The application runs the driver, and turns it on and off. */
export function createComputerMethods({ computer, conversations }: Host): Pick<MethodHandlers, ComputerMethod> {
  const find = (id = '') => required(conversations.find(id), 'This conversation is no longer on this computer')
  return {
    openClawComputer: taking(readThread, ({ threadId }) => computer.stateFor(find(threadId))),
    openClawComputerReadiness: taking(readThread, ({ threadId }) =>
      computer.ask(find(threadId), { name: 'get_desktop_state' }, AbortSignal.timeout(readinessLimitMs)).then(
        ({ isError }) => (isError ? 'unavailable' : 'ready'),
        () => 'unavailable',
      ),
    ),
    setOpenClawComputer() {
      throw new Refusal('Computer control is unavailable in this build.')
    },
    configureMacOpenClawComputer: taking(readConfiguration, ({ threadId, endpoint, socketPath }) => {
      if (endpoint) {
        const connectionId = find(threadId).runtime.inferenceConnectionId
        computer.connect({ ...endpoint, connectionId })
        return connectionId ?? null
      }
      // Another driver may have taken the place of the one that has ended.
      if (socketPath === undefined || socketPath === computer.socketPath) computer.connect(null)
      return null
    }),
  }
}
