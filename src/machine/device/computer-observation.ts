import { hasAtMostBytes, hasOnlyMembers, isObject, isOneOf } from '#shared/checks.ts'
import { hasExactly } from './binding.ts'
import { computerStates, type LocalComputerObservation } from './control-protocol.ts'

const isPlace = (value: unknown, maxBytes: number) =>
  typeof value === 'string' && /^\/[^\0]+$/s.test(value) && hasAtMostBytes(value, maxBytes)

/** Throws for what no program that controls the screen can have said. */
export function validateComputerObservation(value: unknown): asserts value is LocalComputerObservation {
  const isReady = isObject(value) && value.state === 'ready'
  const isShaped =
    isObject(value) &&
    hasOnlyMembers(value, ['v', 'state', 'accessibility', 'screenRecording', ...(isReady ? ['endpoint'] : [])]) &&
    value.v === 1 &&
    isOneOf(computerStates, value.state) &&
    typeof value.accessibility === 'boolean' &&
    typeof value.screenRecording === 'boolean'
  if (!isShaped) throw new Error('Invalid local computer observation')
  if (!isReady) return
  const { endpoint } = value
  const isReachable =
    value.accessibility === true &&
    value.screenRecording === true &&
    isObject(endpoint) &&
    hasExactly(endpoint, ['v', 'socketPath', 'binaryPath']) &&
    endpoint.v === 1 &&
    isPlace(endpoint.socketPath, 103) &&
    isPlace(endpoint.binaryPath, 4096)
  if (!isReachable) throw new Error('Invalid local computer endpoint')
}
