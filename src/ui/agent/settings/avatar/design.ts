import { isObject } from '#shared/checks.ts'
import { pixelAvatarPalettes, pixelAvatarToppings } from '#ui/base/avatars/catalogue.ts'
import type { PixelChoice } from '#ui/base/avatars/generate.ts'
import { pixelAvatarShapes } from '#ui/base/avatars/shapes.ts'

export const designParts = {
  shape: { label: 'Shape', options: pixelAvatarShapes },
  palette: { label: 'Colour', options: pixelAvatarPalettes },
  topping: { label: 'On its head', options: pixelAvatarToppings },
} as const

export type DesignPart = keyof typeof designParts

export const designPartNames = Object.keys(designParts) as readonly DesignPart[]

/** What is pinned of an agent's character. What this version does not know counts as not pinned. */
export function readDesign(avatar: unknown): PixelChoice {
  const record = isObject(avatar) ? avatar : {}
  const pinned = designPartNames.flatMap((part) => {
    const option = designParts[part].options.find(({ id }) => id === record[part])
    return option ? [[part, option.id]] : []
  })
  const seed = typeof record.seed === 'string' && record.seed !== '' ? { seed: record.seed } : {}
  return { ...seed, ...Object.fromEntries(pinned) }
}

/** The service takes no more. */
const longestSeed = 200

/** A character for what somebody wrote: it has the parts that are named there, and the others follow from the words. */
export function describedDesign(description: string): PixelChoice {
  const words = new Set(description.toLowerCase().match(/\p{L}+/gu))
  const named = designPartNames.flatMap((part) => {
    const option = designParts[part].options.find(({ id, label }) =>
      [id, ...label.toLowerCase().split(' ')].some((name) => words.has(name)),
    )
    return option ? [[part, option.id]] : []
  })
  return { seed: description.slice(0, longestSeed), ...Object.fromEntries(named) }
}

/** Without a choice, the part follows from the seed. */
export function withPart(design: PixelChoice, part: DesignPart, choice: string | null): PixelChoice {
  const { [part]: _, ...others } = design
  return choice === null ? others : { ...others, [part]: choice }
}
