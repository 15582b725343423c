import { avatarGridSize, type PixelAvatarRecord, type PixelChoice, resolvePixelAvatar } from './generate.ts'
import { type AvatarCanvas, type PaintOptions, paintPixelAvatar } from './paint.ts'

const rememberedCharacters = 1000

const records = new Map<string, PixelAvatarRecord>()
const bodies = new WeakMap<PixelAvatarRecord, AvatarCanvas>()
const pictures = new WeakMap<PixelAvatarRecord, string>()

/** The same record for the same agent, so that its body and picture are painted once. */
export function characterOf(seed: string, choice: PixelChoice): PixelAvatarRecord {
  const key = JSON.stringify([seed, choice.shape, choice.palette, choice.topping])
  const known = records.get(key)
  if (known) return known
  const record = resolvePixelAvatar(seed, choice)
  records.set(key, record)
  if (records.size > rememberedCharacters) {
    for (const oldest of records.keys()) {
      records.delete(oldest)
      break
    }
  }
  return record
}

/** The character without its face, which alone changes from frame to frame. */
export function bodyOf(record: PixelAvatarRecord): AvatarCanvas | null {
  const known = bodies.get(record)
  if (known) return known
  const body = paint(record, { face: false })
  if (body) bodies.set(record, body)
  return body
}

const pictureScale = 4
let easel: CanvasRenderingContext2D | null = null

/** One canvas for all pictures, since each is kept as an address. */
function createEasel(): CanvasRenderingContext2D | null {
  const canvas = document.createElement('canvas')
  canvas.width = canvas.height = avatarGridSize * pictureScale
  const context = canvas.getContext('2d', { willReadFrequently: true })
  context?.scale(pictureScale, pictureScale)
  return context
}

/** The address of a still picture, which costs a long conversation far less than a canvas for every message. */
export function pictureOf(record: PixelAvatarRecord): string | undefined {
  const known = pictures.get(record)
  if (known) return known
  easel ??= createEasel()
  if (!easel) return undefined
  paintPixelAvatar(easel, record)
  const address = easel.canvas.toDataURL()
  pictures.set(record, address)
  return address
}

function paint(record: PixelAvatarRecord, options: PaintOptions): AvatarCanvas | null {
  const canvas = new OffscreenCanvas(avatarGridSize, avatarGridSize)
  const context = canvas.getContext('2d', { willReadFrequently: true })
  if (!context) return null
  paintPixelAvatar(context, record, options)
  return canvas
}
