import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { onTestFinished } from 'vitest'

export interface TestSite {
  readonly origin: string
  /** What its pages were told, such as "list Two". */
  readonly told: readonly string[]
}

const at = (top: number) =>
  `style="position:absolute;left:20px;top:${top}px;width:300px;height:40px;box-sizing:border-box"`

/** Everything stands at a fixed place, so that a mouse finds it: one control every 50 pixels. */
const formPage = (who: string) => `<!doctype html><title>${who || 'Nobody'}</title>
<script>const tell = (text) => fetch('/tell', { method: 'POST', body: text })
tell('bridge ' + typeof quillmar)
navigator.geolocation.getCurrentPosition(() => tell('place known'), () => tell('place refused'))</script>
<form method="post" action="/sign-in"><button ${at(0)}>Sign in</button></form>
<select ${at(50)} onchange="tell('list ' + value)"><option>One<option>Two<option>Three</select>
<button ${at(100)} onclick="alert('Mind the step'); tell('alert over')">Alert</button>
<input ${at(150)} type="file" onchange="tell('file ' + files[0].name + ' ' + files[0].size)">
<input ${at(200)} id="text" onpaste="setTimeout(() => tell('pasted ' + value))">
<a ${at(250)} href="/other" target="_blank">Another window</a>
<a ${at(300)} href="/mail">Mail</a>
<input ${at(350)} type="date" onchange="tell('date ' + value)">`

/** A web site whose pages ask for all that a picture of them cannot show. */
export async function openTestSite(): Promise<TestSite> {
  const told: string[] = []
  const server = createServer(async (request, response) => {
    const { url = '', headers } = request
    const body = Buffer.concat(await request.toArray()).toString()
    if (url === '/tell') told.push(body)
    if (url === '/mail') return response.writeHead(302, { location: 'mailto:a@example.com' }).end()
    if (url === '/sign-in') {
      return response.writeHead(303, { location: '/', 'set-cookie': 'who=Ada; Max-Age=10000' }).end()
    }
    response.setHeader('Content-Type', 'text/html')
    response.end(url === '/' ? formPage(/who=(\w+)/.exec(headers.cookie ?? '')?.[1] ?? '') : `<title>${url}</title>`)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => {
    server.closeAllConnections()
    server.close()
  })
  return { origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, told }
}
