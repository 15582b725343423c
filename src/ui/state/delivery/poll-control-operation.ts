import { pause } from '#shared/clock.ts'
import type { DeviceControlOperation } from '../api/records.ts'
import { isControlOperationPending } from './control-pending.ts'

const readIntervalMs = 500
const maxReads = 60

export interface ControlOperationApi<Input> {
  create(input: Input, signal: AbortSignal): Promise<DeviceControlOperation>
  read(operation: DeviceControlOperation, signal: AbortSignal): Promise<DeviceControlOperation>
}

/** Follows an operation for about half a minute. What it gives may still be pending: the computer may be off. */
export async function pollControlOperation<Input>(
  input: Input,
  api: ControlOperationApi<Input>,
  signal: AbortSignal,
  onState: (operation: DeviceControlOperation) => void,
  wait: (signal: AbortSignal) => Promise<void> = (until) => pause(readIntervalMs, until),
): Promise<DeviceControlOperation> {
  let operation = await api.create(input, signal)
  onState(operation)
  for (let reads = 0; reads < maxReads && isControlOperationPending(operation); reads++) {
    await wait(signal)
    signal.throwIfAborted()
    operation = await api.read(operation, signal)
    onState(operation)
  }
  return operation
}
