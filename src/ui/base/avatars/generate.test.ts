import { expect, test } from 'vitest'
import { generatePixelAvatar, resolvePixelAvatar } from './generate.ts'

test.each([
  ['ball', 481, '25ac6bf429fa'],
  ['blob', 424, 'dbd7bb456ed5'],
  ['star', 344, '12075b3e8836'],
  ['cloud', 541, '5fecb15a1aaa'],
  ['heart', 524, 'c517e2a3237b'],
  ['gem', 412, 'c28c41371801'],
  ['ghost', 486, '9590aafadcfa'],
  ['mushroom', 470, 'c4458b6e2cfa'],
  ['cat', 474, '4ebe00d48506'],
  ['bunny', 471, '64686f5aad96'],
  ['squircle', 524, '51197f615746'],
  ['flower', 416, '8d8b1f95d7dd'],
])('%s is the same character on every machine', async (shape, count, hash) => {
  const { name, eyeGap, freckles, pixels } = generatePixelAvatar('42', 0, shape)
  expect({ name, eyeGap, freckles, count: pixels.length }).toEqual({ name: 'Peach', eyeGap: 3, freckles: false, count })
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(JSON.stringify(pixels)))
  expect(new Uint8Array(digest).toHex().slice(0, 12)).toBe(hash)
})

test('a pinned part leaves the others to the seed, and unknown parts fall back', () => {
  const seeded = resolvePixelAvatar('agent_juniper')
  const pinned = resolvePixelAvatar('agent_juniper', { shape: 'gem' })
  expect(pinned).toMatchObject({ shape: 'gem', palette: seeded.palette, topping: seeded.topping })
  expect(resolvePixelAvatar('agent_juniper', { palette: 'rosewater' }).pixels).toEqual(seeded.pixels)
  expect(resolvePixelAvatar('a', { shape: 'teapot', palette: 'mud', topping: 'hat' })).toMatchObject({
    shape: 'ball',
    palette: 0,
    topping: 'none',
  })
  expect(resolvePixelAvatar('quillmar', { shape: 'gem' })).toEqual(generatePixelAvatar())
})
