import type { BridgedRequest, BridgedResponse } from '#bridge/records.ts'
import { isObject } from '#shared/checks.ts'
import { parseJson } from '#shared/readers.ts'
import { parseWebAddress } from '#shared/web-address.ts'
import type { Fetch } from './platform-fetch.ts'
import { readBody } from './read-body.ts'

export interface RelayFileRecord {
  readonly id: string
  readonly filename: string
  readonly size_bytes: number
  readonly download_url: string
}

const maxFileBytes = 25 * 1024 * 1024
/** Of what tells of the file. */
const maxRecordBytes = 1024 * 1024
const relayFilePath =
  /^\/api\/v1\/organizations\/[^/?#\\]+\/agents\/[^/?#\\]+\/orlet\/relay\/files\/[A-Za-z0-9_-]{1,200}$/
// oxlint-disable-next-line no-control-regex -- a name with control characters must not reach a disk
const filenamePattern = /^[^\x00-\x1f\x7f]{1,1024}$/

export function checkRelayFileRequest({ responseType, method, path, body, bytes }: BridgedRequest): void {
  if (responseType === undefined) return
  const isSound =
    responseType === 'relay-file' &&
    method === 'GET' &&
    body === undefined &&
    bytes === undefined &&
    relayFilePath.test(path)
  if (!isSound) throw new Error('Choose a Relay attachment.')
}

function isRelayFileRecord(value: unknown): value is RelayFileRecord {
  if (!isObject(value) || typeof value.id !== 'string' || typeof value.download_url !== 'string') return false
  const size = value.size_bytes
  return (
    typeof value.filename === 'string' &&
    filenamePattern.test(value.filename) &&
    Number.isInteger(size) &&
    (size as number) >= 1 &&
    (size as number) <= maxFileBytes &&
    parseWebAddress(value.download_url)?.hash === ''
  )
}

/** Downloads exactly the announced number of bytes. The address carries its own permission, so nothing of ours goes along. */
export async function downloadCheckedFile(
  fetch: Fetch,
  { download_url, size_bytes }: Pick<RelayFileRecord, 'download_url' | 'size_bytes'>,
  signal: AbortSignal,
): Promise<Uint8Array<ArrayBuffer>> {
  const answer = await fetch(download_url, { credentials: 'omit', redirect: 'error', cache: 'no-store', signal })
  if (!answer.ok || !answer.body) {
    await answer.body?.cancel().catch(() => undefined)
    throw new Error('File could not be downloaded. Try again.')
  }
  const file = await readBody(answer.body, size_bytes, signal)
  if (!file) throw new Error('File size did not match. Try again.')
  if (file.byteLength !== size_bytes) throw new Error('File download was incomplete. Try again.')
  return file
}

export async function readRelayFile(fetch: Fetch, answer: Response, signal: AbortSignal): Promise<BridgedResponse> {
  signal.throwIfAborted()
  const content = answer.body && (await readBody(answer.body, maxRecordBytes, signal))
  const record = content && parseJson(new TextDecoder().decode(content))
  if (!isRelayFileRecord(record)) throw new Error('Relay attachment is unavailable.')
  signal.throwIfAborted()
  const body = await downloadCheckedFile(fetch, record, signal)
  signal.throwIfAborted()
  return { status: 200, filename: record.filename, headers: { 'Content-Type': 'application/octet-stream' }, body }
}
