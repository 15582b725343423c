import { avatarGridSize, type PixelAvatarRecord, type PixelChoice, resolvePixelAvatar } from './generate.ts'
import { type AvatarCanvas, paintBody, paintFace, paintPixelAvatar } from './paint.ts'
import { createPixelIcon } from './pixel-icon.ts'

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
  const body = new OffscreenCanvas(avatarGridSize, avatarGridSize)
  const context = body.getContext('2d', { willReadFrequently: true })
  if (!context) return null
  paintPixelAvatar(context, record, { face: false })
  bodies.set(record, body)
  return body
}

/** The address of a still picture that has been drawn before. */
export const drawnPictureOf = (record: PixelAvatarRecord): string | undefined => pictures.get(record)

/** The address of a still picture, which costs a long conversation far less than a canvas for every message. */
export function pictureOf(record: PixelAvatarRecord): string {
  const known = pictures.get(record)
  if (known) return known
  const icon = createPixelIcon()
  paintBody(icon.fill, record)
  paintFace(icon.fill, record)
  const address = icon.toAddress()
  pictures.set(record, address)
  return address
}
