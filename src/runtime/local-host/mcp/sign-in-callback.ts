import { once } from 'node:events'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { closeServer } from '#machine/own-server.ts'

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
  /** What the browser brings back, and from whom if they say so. Rejects when the person or the server declined. */
  readonly answer: Promise<{ readonly code: string; readonly issuer: string | null }>
  close(): Promise<void>
}

/** Waits on this computer for the browser to come back from a sign-in that has this `state`. */
export async function awaitSignIn(state: string): Promise<SignInCallback> {
  const { promise: answer, resolve, reject } = Promise.withResolvers<Awaited<SignInCallback['answer']>>()
  answer.catch(() => undefined)
  const server = createServer((request, response) => {
    const url = URL.parse(`http://localhost${request.url}`)
    if (request.method !== 'GET' || url?.pathname !== '/callback' || url.searchParams.get('state') !== state) {
      return say(response, 404, 'There is nothing here.')
    }
    const found = url.searchParams.get('code')
    if (found) resolve({ code: found, issuer: url.searchParams.get('iss') })
    else reject(new Error('The sign-in was declined'))
    say(response, 200, found ? 'You are signed in. Return to Quillmar.' : 'You are not signed in. Return to Quillmar.')
  })
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/callback`,
    answer,
    close: () => closeServer(server, 500),
  }
}
