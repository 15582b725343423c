import { type Api, json, orletPath, Refusal } from './http.ts'
import { agentOf, type Service } from './service.ts'

const files = new Map([
  ['notes', { filename: 'Crossing notes.txt', bytes: Buffer.from('Calm sea, 14 minutes early.\n') }],
])

/** Files that came from somebody's computer; their bytes lie elsewhere and need no token. */
export function addRelayFileRoutes(api: Api, service: Service): void {
  const find = (id: string) => {
    const file = files.get(id)
    if (!file) throw new Refusal(404, 'The file does not exist.')
    return file
  }

  api.get(`${orletPath}/relay/files/:file`, (c) => {
    agentOf(service, c)
    const id = c.req.param('file')
    const { filename, bytes } = find(id)
    const address = new URL(`/files/${id}`, c.req.url)
    return json({ id, filename, size_bytes: bytes.length, download_url: address.href })
  })

  api.get('/files/:file', (c) => new Response(find(c.req.param('file')).bytes))
}
