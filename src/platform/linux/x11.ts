import { readFile } from 'node:fs/promises'
import { hostname, homedir } from 'node:os'
import { createConnection, type Socket } from 'node:net'
import { join } from 'node:path'

/** As much of the X11 protocol as it takes to read and write what windows say about themselves. */
export interface X11 {
  readonly root: number
  /** The numbers that the property holds; none when the window has no such property. */
  read(window: number, property: string): Promise<readonly number[]>
  write(window: number, property: string, type: string, values: readonly number[]): Promise<void>
  close(): void
}

const localFamily = 256
const cookieName = 'MIT-MAGIC-COOKIE-1'

const padded = (length: number) => (length + 3) & ~3

/** The secret with which programs of this person reach the display. */
async function readCookie(display: string): Promise<Buffer> {
  const none = Buffer.alloc(0)
  const file = await readFile(process.env.XAUTHORITY ?? join(homedir(), '.Xauthority')).catch(() => none)
  let place = 0
  const field = () => {
    const start = place + 2
    place = start + file.readUInt16BE(place)
    return file.subarray(start, place)
  }
  while (place + 2 < file.length) {
    const family = file.readUInt16BE(place)
    place += 2
    const [address, number, name, data] = [field(), field(), field(), field()]
    const isHere = family !== localFamily || String(address) === hostname()
    const isDisplay = number.length === 0 || String(number) === display
    if (isHere && isDisplay && String(name) === cookieName) return data
  }
  return none
}

function greeting(cookie: Buffer): Buffer {
  const name = cookie.length > 0 ? cookieName : ''
  const message = Buffer.alloc(12 + padded(name.length) + padded(cookie.length))
  message.write('l')
  message.writeUInt16LE(11, 2)
  message.writeUInt16LE(name.length, 6)
  message.writeUInt16LE(cookie.length, 8)
  message.write(name, 12)
  cookie.copy(message, 12 + padded(name.length))
  return message
}

/** Gives whole answers, one after another. */
function readAnswers(socket: Socket) {
  let received = Buffer.alloc(0)
  let isGreeted = false
  const waiting: PromiseWithResolvers<Buffer>[] = []
  const take = () => {
    for (;;) {
      const lengthAt = isGreeted ? 4 : 6
      if (received.length < 8) return
      const extra = 4 * (isGreeted ? received.readUInt32LE(lengthAt) : received.readUInt16LE(lengthAt))
      const isReply = received[0] === 1
      const length = isGreeted ? 32 + (isReply ? extra : 0) : 8 + extra
      if (received.length < length) return
      const answer = received.subarray(0, length)
      received = received.subarray(length)
      isGreeted = true
      // Anything higher is an event, for which nobody asked.
      if (answer[0]! > 1) continue
      if (isReply) waiting.shift()?.resolve(answer)
      else waiting.shift()?.reject(new Error('The display refused a request'))
    }
  }
  socket.on('data', (chunk: Buffer) => {
    received = Buffer.concat([received, chunk])
    take()
  })
  const fail = () => waiting.splice(0).forEach(({ reject }) => reject(new Error('The display cannot be reached')))
  socket.on('error', fail)
  socket.on('close', fail)
  return () => {
    const next = Promise.withResolvers<Buffer>()
    if (socket.destroyed) next.reject(new Error('The display cannot be reached'))
    else waiting.push(next)
    return next.promise
  }
}

/** Rejects where the display is on another machine, or speaks no X11. */
export async function connectX11(): Promise<X11> {
  const display = /^(?:unix)?:(\d+)/.exec(process.env.DISPLAY ?? '')?.[1]
  if (display === undefined) throw new Error('There is no X11 display on this machine')
  const cookie = await readCookie(display)
  const socket = createConnection(`/tmp/.X11-unix/X${display}`)
  const nextAnswer = readAnswers(socket)
  socket.write(greeting(cookie))
  const welcome = await nextAnswer()
  const vendorLength = welcome.readUInt16LE(24)
  const root = welcome.readUInt32LE(40 + padded(vendorLength) + 8 * welcome[29]!)

  const send = (operation: number, detail: number, body: Buffer) => {
    const head = Buffer.from([operation, detail, 0, 0])
    head.writeUInt16LE((4 + body.length) / 4, 2)
    socket.write(Buffer.concat([head, body]))
  }
  const numbers = (...values: readonly number[]) => Buffer.from(Uint32Array.from(values).buffer)

  const atoms = new Map<string, Promise<number>>()
  const atom = (name: string) => {
    const body = Buffer.alloc(4 + padded(name.length))
    body.writeUInt16LE(name.length)
    body.write(name, 4)
    const known = atoms.get(name)
    if (known) return known
    send(16, 0, body)
    const asked = nextAnswer().then((answer) => answer.readUInt32LE(8))
    atoms.set(name, asked)
    return asked
  }

  const read = async (window: number, property: string) => {
    const longest = 1024
    const wanted = await atom(property)
    send(20, 0, numbers(window, wanted, 0, 0, longest))
    const answer = await nextAnswer()
    const count = answer[1] === 32 ? answer.readUInt32LE(16) : 0
    return Array.from({ length: count }, (_, place) => answer.readUInt32LE(32 + 4 * place))
  }

  return {
    root,
    read,
    async write(window, property, type, values) {
      const [name, kind] = await Promise.all([atom(property), atom(type)])
      send(18, 0, numbers(window, name, kind, 32, values.length, ...values))
      // Answered only after the change.
      await read(window, property)
    },
    close: () => socket.destroy(),
  }
}
