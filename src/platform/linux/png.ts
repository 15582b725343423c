import { inflateSync } from 'node:zlib'

export interface Pixels {
  readonly width: number
  readonly height: number
  /** Four bytes each: alpha, red, green, blue. */
  readonly data: Buffer
}

const signatureLength = 8
const pixelLength = 4

function chunksOf(file: Buffer): Map<string, Buffer> {
  const chunks = new Map<string, Buffer>()
  for (let start = signatureLength; start + 12 <= file.length;) {
    const length = file.readUInt32BE(start)
    const name = file.toString('latin1', start + 4, start + 8)
    const content = file.subarray(start + 8, start + 8 + length)
    chunks.set(name, Buffer.concat([chunks.get(name) ?? Buffer.alloc(0), content]))
    start += length + 12
  }
  return chunks
}

/** The one of three neighbours that comes nearest to what they suggest together. */
function nearest(left: number, up: number, corner: number): number {
  const guess = left + up - corner
  const [toLeft, toUp, toCorner] = [left, up, corner].map((value) => Math.abs(guess - value)) as [
    number,
    number,
    number,
  ]
  if (toLeft <= toUp && toLeft <= toCorner) return left
  return toUp <= toCorner ? up : corner
}

/** Each row says how its bytes differ from those around them. */
function unfilter(raw: Buffer, width: number, height: number): Buffer {
  const stride = width * pixelLength
  const pixels = Buffer.alloc(stride * height)
  for (let row = 0; row < height; row += 1) {
    const filter = raw[row * (stride + 1)]!
    for (let column = 0; column < stride; column += 1) {
      const at = row * stride + column
      const left = column < pixelLength ? 0 : pixels[at - pixelLength]!
      const up = row === 0 ? 0 : pixels[at - stride]!
      const corner = column < pixelLength || row === 0 ? 0 : pixels[at - stride - pixelLength]!
      const added = [0, left, up, (left + up) >> 1, nearest(left, up, corner)][filter]
      if (added === undefined) throw new Error('This is no picture')
      pixels[at] = raw[row * (stride + 1) + 1 + column]! + added
    }
  }
  return pixels
}

/** Reads a picture of our own: eight bits for each of red, green, blue and alpha. */
export function readPng(file: Buffer): Pixels {
  const chunks = chunksOf(file)
  const head = chunks.get('IHDR')
  const content = chunks.get('IDAT')
  if (!head || !content || head.toString('hex', 8, 13) !== '0806000000') throw new Error('This is no picture of ours')
  const [width, height] = [head.readUInt32BE(0), head.readUInt32BE(4)]
  const data = unfilter(inflateSync(content), width, height)
  for (let at = 0; at < data.length; at += pixelLength)
    data.writeUInt32BE(((data.readUInt32BE(at) >>> 8) | (data[at + 3]! << 24)) >>> 0, at)
  return { width, height, data }
}
