import { avatarGridSize } from './generate.ts'
import type { FillBlock } from './paint.ts'

/** Pixels of the picture for each cell of the grid, so that it also stays sharp where it is shown larger. */
const scale = 4
const size = avatarGridSize * scale

/** Two pixels share a byte, as places in a table of 16 colours; a second plane has a bit for each clear pixel. */
const rowBytes = size / 2
const maskRowBytes = size / 8
const pixelBytes = size * rowBytes
const maskBytes = size * maskRowBytes

/** In words of 16 bits: a list of one picture, then the size and form of that picture. */
const directory = [0, 1, 1, size | (size << 8), 16, 1, 4, 40 + 64 + pixelBytes + maskBytes, 0, 22, 0]
const information = [40, 0, size, 0, 2 * size, 0, 1, 4, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0]
const header = new Uint8Array(Uint16Array.of(...directory, ...information).buffer)

const tableStart = header.length
const pixelStart = tableStart + 64
const maskStart = pixelStart + pixelBytes

/**
 * A picture of up to 16 colours, as an icon file: the one format with clear pixels that is neither packed nor summed
 * up, so that dozens of them are written within a frame.
 */
export function createPixelIcon() {
  const colours: string[] = []
  const cells = new Int8Array(avatarGridSize * avatarGridSize).fill(-1)

  const fill: FillBlock = (colour, x, y, width, height) => {
    let place = colours.indexOf(colour)
    if (place < 0) place = colours.push(colour) - 1
    for (let row = y; row < y + height; row += 1) {
      cells.fill(place, row * avatarGridSize + x, row * avatarGridSize + x + width)
    }
  }

  function toAddress(): string {
    const file = new Uint8Array(maskStart + maskBytes)
    file.set(header)
    const table = new DataView(file.buffer, tableStart)
    colours.forEach((colour, place) => table.setUint32(place * 4, Number.parseInt(colour.slice(1), 16), true))
    for (let y = 0; y < avatarGridSize; y += 1) {
      // The lowest row comes first.
      const firstRow = (avatarGridSize - 1 - y) * scale
      const pixels = pixelStart + firstRow * rowBytes
      const mask = maskStart + firstRow * maskRowBytes
      for (let x = 0; x < avatarGridSize; x += 1) {
        const place = cells[y * avatarGridSize + x]!
        if (place < 0) file[mask + (x >> 1)]! |= x % 2 ? 0x0f : 0xf0
        else file.fill(place * 0x11, pixels + 2 * x, pixels + 2 * x + 2)
      }
      for (let copy = 1; copy < scale; copy += 1) {
        file.copyWithin(pixels + copy * rowBytes, pixels, pixels + rowBytes)
        file.copyWithin(mask + copy * maskRowBytes, mask, mask + maskRowBytes)
      }
    }
    return `data:image/x-icon;base64,${file.toBase64()}`
  }

  return { fill, toAddress }
}
