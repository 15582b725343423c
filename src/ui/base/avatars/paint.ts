import { type Palette, pixelAvatarPalettes, type ToppingId } from './catalogue.ts'
import { avatarGridSize, type PixelAvatarRecord } from './generate.ts'

export type AvatarMood = 'idle' | 'thinking' | 'happy' | 'surprised'
export type AvatarCanvas = HTMLCanvasElement | OffscreenCanvas

export interface PaintOptions {
  readonly gazeX?: number
  readonly gazeY?: number
  readonly blink?: boolean
  readonly mood?: AvatarMood
  readonly face?: boolean
  /** The body painted before, so that a frame only adds the face. */
  readonly body?: AvatarCanvas
}

/** Paints a block of the grid in a colour written as `#rrggbb`. */
export type FillBlock = (colour: string, x: number, y: number, width: number, height: number) => void

type Block = readonly [colour: string | number, x: number, y: number, width: number, height: number]

/** Blocks of colour, or of a shade of the character's palette, counted from the topping's own first row. */
const toppingBlocks: Record<ToppingId, readonly Block[]> = {
  none: [],
  sprout: [
    ['#42633a', 15, 2, 2, 6],
    ['#99b765', 11, 0, 4, 3],
    ['#c6d994', 17, 1, 5, 2],
    ['#6c8c4d', 17, 3, 3, 1],
  ],
  crown: [
    ['#a37022', 10, 5, 12, 2],
    ['#efc855', 10, 2, 12, 3],
    ['#fff1c5', 10, 0, 2, 3],
    ['#fff1c5', 15, 0, 2, 3],
    ['#fff1c5', 20, 0, 2, 3],
    [2, 15, 4, 2, 1],
  ],
  antenna: [
    [0, 15, 3, 2, 5],
    [4, 14, 0, 4, 3],
    [5, 14, 0, 1, 1],
  ],
  horns: [
    ['#ffdeb1', 8, 1, 2, 6],
    ['#ffdeb1', 22, 1, 2, 6],
    ['#b99069', 10, 4, 2, 4],
    ['#b99069', 20, 4, 2, 4],
  ],
}

const ink = '#302323'
const eyeLight = '#fff0d7'

type Context = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D

const paletteOf = ({ palette }: PixelAvatarRecord): Palette => pixelAvatarPalettes[palette] ?? pixelAvatarPalettes[0]

export function paintPixelAvatar(context: Context, record: PixelAvatarRecord, options: PaintOptions = {}) {
  const { face = true, body } = options
  const fill: FillBlock = (colour, x, y, width, height) => {
    context.fillStyle = colour
    context.fillRect(x, y, width, height)
  }
  context.clearRect(0, 0, avatarGridSize, avatarGridSize)
  if (body) context.drawImage(body, 0, 0)
  else paintBody(fill, record)
  if (face) paintFace(fill, record, options)
}

export function paintFace(
  fill: FillBlock,
  record: PixelAvatarRecord,
  { gazeX = 0, gazeY = 0, blink = false, mood = 'idle' }: PaintOptions = {},
) {
  const cx = 16 + Math.round(2 * gazeX)
  const cy = record.faceY + Math.round(gazeY)
  const isHappy = mood === 'happy'

  for (const offset of [-record.eyeGap, record.eyeGap]) {
    const x = cx + offset
    if (blink || isHappy) {
      fill(ink, x - 1, cy, 3, 1)
      if (!blink) fill(ink, x, cy - 1, 1, 1)
    } else {
      fill(ink, x - 1, cy - 2, 3, 4)
      fill(eyeLight, x - 1, cy - 2, 1, 1)
    }
  }
  if (mood === 'thinking') {
    fill(ink, cx - record.eyeGap - 1, cy - 4, 3, 1)
    fill(ink, cx + record.eyeGap, cy - 5, 2, 1)
  }
  if (mood === 'surprised') fill(ink, cx - 1, cy + 4, 2, 3)
  else {
    fill(ink, cx - 1, cy + 5, 3, 1)
    fill(ink, cx - 2, cy + 4, 1, 1)
    fill(ink, cx + 2, cy + 4, 1, 1)
  }
  if (record.freckles || isHappy) {
    const { colours } = paletteOf(record)
    fill(colours[2], cx - 7, cy + 3, 2, 1)
    fill(colours[2], cx + 6, cy + 3, 2, 1)
  }
}

export function paintBody(fill: FillBlock, record: PixelAvatarRecord) {
  const { colours } = paletteOf(record)
  for (const [x, y, shade] of record.pixels) fill(colours[shade] ?? colours[0], x, y, 1, 1)
  const firstRow = Math.max(1, record.top - 6)
  for (const [colour, x, y, width, height] of toppingBlocks[record.topping]) {
    fill(typeof colour === 'number' ? (colours[colour] ?? colours[0]) : colour, x, firstRow + y, width, height)
  }
}
