import type { DesktopBridge } from '#bridge/operations.ts'
import { pause } from '#shared/clock.ts'
import { createSerialQueue } from '#shared/serial-queue.ts'

const lookEveryMs = 450

type SignIns = NonNullable<DesktopBridge['localMcpOAuth']>

/** The panel that began a sign-in may be gone before it has ended, and the next one must wait for that. */
const attempts = createSerialQueue()

/** Signs the person in at an MCP server, in their browser, and gives how that has ended. Rejects when it is aborted. */
export const signInMcpServer = (signIns: SignIns, threadId: string, serverName: string, signal: AbortSignal) =>
  attempts.run(async () => {
    signal.throwIfAborted()
    const id = await signIns.connect(threadId, serverName)
    const cancel = () => signIns.cancel(id).catch(() => undefined)
    const cancelAtOnce = () => void cancel()
    signal.addEventListener('abort', cancelAtOnce)
    try {
      for (;;) {
        signal.throwIfAborted()
        const state = await signIns.status(id)
        if (state !== 'pending') return state
        await pause(lookEveryMs, signal)
      }
    } finally {
      signal.removeEventListener('abort', cancelAtOnce)
      await cancel()
    }
  })
