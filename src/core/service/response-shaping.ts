import type { BridgedRequest, BridgedResponse } from '#bridge/records.ts'
import {
  inlineImageAccept,
  inlineImageMaxBytes,
  isNotInlineImage,
  isNotVideo,
  mediaType,
  videoAccept,
} from '#shared/inline-media.ts'
import { readBody } from './read-body.ts'

/** In memory it takes several times as much, and a small answer can unpack to any size. */
const recordMaxBytes = 64 * 1024 * 1024
const fileMaxBytes = 256 * 1024 * 1024

const noBytes = () => new Uint8Array(0)
const refused = (status: 413 | 415, body = noBytes()): BridgedResponse => ({
  status,
  headers: { 'Content-Type': 'application/json' },
  body,
})
const tooLarge = () => refused(413, new TextEncoder().encode('{"error":"This is too large to load here."}'))

/** What the page gets when nobody is signed in, or somebody else is by now. */
export const signedOutResponse = (): BridgedResponse => ({ status: 401, headers: {}, body: noBytes() })

function keptResponseHeaders(headers: Headers): Record<string, string> {
  const disposition = headers.get('content-disposition')
  return {
    'Content-Type': headers.get('content-type') ?? 'application/json',
    ...(disposition !== null && { 'Content-Disposition': disposition }),
  }
}

async function discard(answer: Response): Promise<void> {
  await answer.body?.cancel().catch(() => undefined)
}

export async function shapeApiResponse(
  answer: Response,
  method: BridgedRequest['method'],
  accept: unknown,
): Promise<BridgedResponse> {
  const isImageRequest = accept === inlineImageAccept
  const isVideoRequest = accept === videoAccept
  const { status, ok, body } = answer
  const headers = keptResponseHeaders(answer.headers)
  if (
    ok &&
    ((isVideoRequest && (!body || isNotVideo(answer.headers))) ||
      (isImageRequest && (!body || isNotInlineImage(answer.headers))))
  ) {
    await discard(answer)
    return refused(415)
  }
  if (ok && isImageRequest && body) {
    const bytes = await readBody(body, inlineImageMaxBytes)
    return bytes ? { status, headers, body: bytes } : refused(413)
  }
  const isRecord = mediaType(headers['Content-Type']) === 'application/json'
  const bytes = body ? await readBody(body, isRecord ? recordMaxBytes : fileMaxBytes) : noBytes()
  if (!bytes && method === 'GET') return tooLarge()
  // What was to be changed is changed, whatever the service says about it.
  return { status, headers, body: bytes ?? noBytes() }
}
