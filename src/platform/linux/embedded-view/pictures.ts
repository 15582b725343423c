import type { DevToolsSession } from '../../devtools/connection.ts'

/** The window's page asks there for the next picture of the web page that is shown in it. */
export const picturePath = '/~view/'

/** Pictures travel as answers to requests of the window's page: they need no port of their own, and no secret. */
export interface Pictures {
  requested(requestId: string): void
  /** `data` is base64. `drawn` is called once the page has it, or a newer one has taken its place. */
  send(data: string, drawn: () => void): void
  /** The page has gone, and its requests with it. */
  reset(): void
}

export function createPictures(session: DevToolsSession): Pictures {
  let requests: string[] = []
  let waiting: { readonly data: string; readonly drawn: () => void } | null = null
  let number = 0

  const answer = () => {
    const requestId = waiting && requests.shift()
    if (!waiting || !requestId) return
    const { data, drawn } = waiting
    waiting = null
    session
      .send('Fetch.fulfillRequest', {
        requestId,
        responseCode: 200,
        responseHeaders: [
          { name: 'Cache-Control', value: 'no-store' },
          { name: 'X-Number', value: String(++number) },
        ],
        body: data,
      })
      .then(drawn, drawn)
  }
  return {
    requested(requestId) {
      requests.push(requestId)
      answer()
    },
    send(data, drawn) {
      waiting?.drawn()
      waiting = { data, drawn }
      answer()
    },
    reset() {
      requests = []
    },
  }
}
