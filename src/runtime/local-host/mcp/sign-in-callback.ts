import { once } from 'node:events'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { closeServer } from '#machine/own-server.ts'
import { Refusal } from '../refusal.ts'

const page = (sentence: string) =>
  `<!doctype html><meta charset="utf-8"><meta name="color-scheme" content="light dark"><title>Quillmar</title>
<body style="font: 16px system-ui; display: grid; place-content: center; min-height: 90vh">${sentence}`

function say(response: ServerResponse, status: number, sentence: string): void {
  response.writeHead(status, {
    'content-type': 'text/html; charset=utf-8',
    // The address holds the code.
    'referrer-policy': 'no-referrer',
    'cache-control': 'no-store',
    connection: 'close',
  })
  response.end(page(sentence))
}

export interface SignInCallback {
  readonly url: string
  /** What the browser brings back. Rejects when the person or the server declined, or another one has answered. */
  readonly code: Promise<string>
  close(): Promise<void>
}

/**
 * Waits on this computer for the browser to come back from a sign-in that has this `state`. `isRight` gets the issuer
 * that has answered, or null when it does not say who it is.
 */
export async function awaitSignIn(state: string, isRight: (issuer: string | null) => boolean): Promise<SignInCallback> {
  const { promise: code, resolve, reject } = Promise.withResolvers<string>()
  code.catch(() => undefined)
  const server = createServer((request, response) => {
    const url = URL.parse(`http://localhost${request.url}`)
    if (request.method !== 'GET' || url?.pathname !== '/callback' || url.searchParams.get('state') !== state) {
      return say(response, 404, 'There is nothing here.')
    }
    const found = url.searchParams.get('code')
    const isOurs = isRight(url.searchParams.get('iss'))
    if (!found) reject(new Error('The sign-in was declined'))
    else if (isOurs) resolve(found)
    else reject(new Refusal('Another server has answered'))
    const result = found && isOurs ? 'You are signed in.' : 'You are not signed in.'
    say(response, 200, `${result} Return to Quillmar.`)
  })
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/callback`,
    code,
    close: () => closeServer(server, 500),
  }
}
