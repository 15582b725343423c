export interface LoggedRequest {
  readonly at: string
  readonly method: string
  readonly path: string
  readonly query: Readonly<Record<string, string | undefined>>
  readonly key?: string
  /** The JSON text that was sent. */
  readonly body?: string
  /** 0 until the request is answered, and for good when the line was cut. */
  status: number
  /** The client left before the answer was complete. */
  closed: boolean
}

export interface RequestLog {
  add(request: LoggedRequest): void
  /** The requests whose method and path hold the piece, such as `POST /inputs`. */
  find(piece?: string): LoggedRequest[]
  clear(): void
}

const secretMembers = /"(bot_token|signing_secret)"\s*:\s*"(?:[^"\\]|\\.)*"/g

/** The JSON text of a request without what nobody may keep. */
export const withoutSecrets = (body: string): string => body.replace(secretMembers, '"$1":"(secret)"')

export function createRequestLog(limit = 20_000): RequestLog {
  const requests: LoggedRequest[] = []
  return {
    add(request) {
      requests.push(request)
      if (requests.length > limit) requests.shift()
    },
    find(piece = '') {
      const [method, path] = piece.includes(' ') ? piece.split(' ') : ['', piece]
      return requests.filter((one) => one.method.startsWith(method!) && one.path.includes(path!))
    },
    clear: () => void requests.splice(0),
  }
}
