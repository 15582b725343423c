import type { DesktopBridge } from '#bridge/operations.ts'
import type { BridgedRequest, BridgedResponse } from '#bridge/records.ts'
import { inlineImageAccept, videoAccept } from '#shared/inline-media.ts'
import type { SendRequest } from '#shared/service-call.ts'

export type RequestBridge = Pick<DesktopBridge, 'request'> & Partial<Pick<DesktopBridge, 'cancelRequest'>>

const isForwarded = {
  'Idempotency-Key': (value) => value !== '',
  'X-Quillmar-Input-Delivery': (value) => value === 'durable',
  'X-Quillmar-Requester-Id': (value) => value !== '',
  Accept: (value) => value === inlineImageAccept || value === videoAccept,
} satisfies Readonly<Record<string, (value: string) => boolean>>

/** The only headers that a call can have. */
export type RequestHeaders = { readonly [Name in keyof typeof isForwarded]?: string | undefined }

function forwardedHeaders(headers: Headers): Record<string, string> | undefined {
  const kept = Object.entries(isForwarded).flatMap(([name, isKept]) => {
    const value = headers.get(name)
    return value !== null && isKept(value) ? [[name, value] as const] : []
  })
  return kept.length > 0 ? Object.fromEntries(kept) : undefined
}

/** One request over the bridge. After an abort the caller never sees its answer. */
export async function bridgedCall(
  bridge: RequestBridge,
  request: Omit<BridgedRequest, 'requestId'>,
  signal?: AbortSignal,
): Promise<BridgedResponse> {
  signal?.throwIfAborted()
  const requestId = crypto.randomUUID()
  const cancel = () => {
    bridge.cancelRequest?.(requestId).catch(() => undefined)
  }
  signal?.addEventListener('abort', cancel, { once: true })
  try {
    return await bridge.request({ ...request, requestId })
  } finally {
    signal?.removeEventListener('abort', cancel)
    signal?.throwIfAborted()
  }
}

const bodilessStatuses = new Set([204, 205, 304])

export function createBridgeSend(bridge: RequestBridge): SendRequest {
  return async ({ method, path, headers, body, signal }) => {
    const forwarded = forwardedHeaders(headers)
    const answer = await bridgedCall(
      bridge,
      {
        method,
        path,
        ...(typeof body === 'string' && { body }),
        ...(body instanceof Uint8Array && { bytes: body }),
        ...(forwarded && { headers: forwarded }),
      },
      signal,
    )
    return new Response(bodilessStatuses.has(answer.status) ? null : answer.body, {
      status: answer.status,
      headers: answer.headers,
    })
  }
}
