import { randomBytes } from 'node:crypto'
import { createServer, type Server, type Socket } from 'node:net'
import type { JsonObject } from '#shared/checks.ts'
import {
  controlProof,
  type ControlResult,
  createLineReader,
  isProof,
  longestRequest,
  toLine,
} from '#machine/device/control-protocol.ts'
import type { DeviceProfile } from '#machine/device/profile.ts'
import { isDigest } from '#machine/digest.ts'
import { fitting } from './answer-size.ts'

/** Whoever asks may stand still for a while on a busy machine. */
const handshakeMs = 10_000

export interface Answer {
  readonly result: ControlResult
  /** What is done once the asker has the answer. */
  after?(): void
}

/** Answers one request on each connection, of those who know the token. Everybody else is hung up on. */
export function createControlServer(
  { scope }: DeviceProfile,
  token: string,
  carryOut: (method: unknown) => Promise<Answer>,
): Server {
  function serve(socket: Socket): void {
    const readLine = createLineReader(longestRequest, { invalid: 'No message', tooLarge: 'Too long a message' })
    const nonce = randomBytes(32).toString('hex')
    let clientNonce: string | null = null
    let isAsked = false

    function challenge(hello: JsonObject): void {
      if (hello.protocol !== 1 || hello.scope !== scope || !isDigest(hello.clientNonce)) throw new Error('No greeting')
      clientNonce = hello.clientNonce
      const proof = controlProof(token, 'hello', { scope, nonce, clientNonce }, null)
      socket.write(toLine({ protocol: 1, scope, clientNonce, nonce, proof }))
    }

    async function answer({ protocol, method, proof, ...named }: JsonObject, nonces: { clientNonce: string }) {
      const proofs = { scope, nonce, ...nonces }
      const isOurs =
        protocol === 1 && named.scope === scope && named.nonce === nonce && named.clientNonce === nonces.clientNonce
      if (!isOurs || !isProof(proof, controlProof(token, 'request', proofs, method))) throw new Error('No proof')
      isAsked = true
      socket.setTimeout(0)
      const { result: full, after } = await carryOut(method)
      const result = fitting(full)
      const line = toLine({ result, proof: controlProof(token, 'response', proofs, { method, result }) })
      socket.setTimeout(handshakeMs)
      socket.end(line)
      if (!after) return
      // Whoever asked may have gone already.
      if (socket.closed) after()
      else socket.once('close', after)
    }

    socket.setTimeout(handshakeMs, () => socket.destroy())
    // Whoever hangs up early needs no answer.
    socket.on('error', () => undefined)
    socket.on('data', (chunk: Buffer) => {
      if (isAsked) return
      try {
        const message = readLine(chunk)
        if (!message) return
        if (clientNonce === null) challenge(message)
        else answer(message, { clientNonce }).catch(() => socket.destroy())
      } catch {
        socket.destroy()
      }
    })
  }

  return createServer(serve)
}
