import { jsonBytes } from '#shared/checks.ts'
import { type ControlResult, longestAnswer } from '#machine/device/control-protocol.ts'

const proof = '0'.repeat(64)
const lineFeed = 1

export const fitsAnswer = (result: ControlResult): boolean => jsonBytes({ result, proof }) + lineFeed <= longestAnswer

/** Folders with very long names must not keep anybody from stopping the service. */
export function fitting(result: ControlResult): ControlResult {
  if (!result.ok || fitsAnswer(result)) return result
  const { pending: _, codexRelay: __, ...rest } = result
  return { ...rest, status: { ...rest.status, local: null } }
}
