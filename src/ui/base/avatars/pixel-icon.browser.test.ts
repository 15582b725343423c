import { expect, test } from 'vitest'
import { pictureOf } from './drawing.ts'
import { avatarGridSize, generatePixelAvatar } from './generate.ts'
import { paintPixelAvatar } from './paint.ts'

const size = avatarGridSize * 4

function readPixels(draw: (context: OffscreenCanvasRenderingContext2D) => void) {
  const context = new OffscreenCanvas(size, size).getContext('2d')!
  draw(context)
  return context.getImageData(0, 0, size, size).data
}

test.each(['none', 'sprout', 'crown', 'antenna', 'horns'])(
  'a picture shows what a canvas would: %s',
  async (topping) => {
    const record = generatePixelAvatar(topping, topping.length, 'cat', topping)
    const picture = new Image()
    picture.src = pictureOf(record)
    await picture.decode()
    const shown = readPixels((context) => context.drawImage(picture, 0, 0))
    const painted = readPixels((context) => {
      context.scale(4, 4)
      paintPixelAvatar(context, record)
    })
    expect(picture.naturalWidth).toBe(size)
    expect(shown).toEqual(painted)
  },
)
