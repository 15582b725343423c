import type { BridgedResponse } from '#bridge/records.ts'
import { inlineImageMaxBytes, isNotInlineImage, isNotVideo } from '#shared/inline-media.ts'
import { readBody } from './read-body.ts'

const noBytes = () => new Uint8Array(0)
const refused = (status: 413 | 415): BridgedResponse => ({
  status,
  headers: { 'Content-Type': 'application/json' },
  body: noBytes(),
})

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
  isImageRequest: boolean,
  isVideoRequest: boolean,
): Promise<BridgedResponse> {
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
  return { status, headers, body: new Uint8Array(await answer.arrayBuffer()) }
}
