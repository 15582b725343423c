import { characterNames, pixelAvatarPalettes, pixelAvatarToppings, type ToppingId } from './catalogue.ts'
import { seededRandom } from './seeded-random.ts'
import { type Build, pixelAvatarShapes, type ShapeId } from './shapes.ts'

export const avatarGridSize = 32

/** What a person pinned. Everything absent follows from the seed. */
export interface PixelChoice {
  readonly seed?: string | undefined
  readonly shape?: string | undefined
  readonly palette?: string | undefined
  readonly topping?: string | undefined
}

export interface PixelAvatarRecord {
  readonly version: 2
  readonly seed: string
  readonly palette: number
  readonly name: string
  readonly shape: ShapeId
  readonly topping: ToppingId
  /** The first row of the body near its centre, where the topping sits. */
  readonly top: number
  readonly faceY: number
  readonly eyeGap: number
  readonly freckles: boolean
  readonly phase: number
  /** Column, row and shade, from dark (0) to light (5). */
  readonly pixels: readonly (readonly [x: number, y: number, shade: number])[]
}

const productSeed = 'quillmar'

const clampShade = (shade: number) => Math.min(5, Math.max(0, shade))

/** The draws and sums stand in a fixed order: a change of either changes every character there is. */
export function generatePixelAvatar(seed = '42', palette = 0, shapeId = 'ball', toppingId = 'none'): PixelAvatarRecord {
  const draw = seededRandom(seed)
  const name = characterNames[Math.floor(draw() * 12)] ?? characterNames[0]
  const build: Build = { width: 12 + draw() * 1.3, height: 11.8 + draw() * 1.5, phase: draw() * (Math.PI * 2) }
  const ballEyeGap = 3 + Math.floor(draw() * 2)
  const freckles = draw() > 0.45
  const shape = pixelAvatarShapes.find(({ id }) => id === shapeId) ?? pixelAvatarShapes[0]
  const depth = measureDepth((x, y) => shape.isInside(x, y, build))
  const depthAt = (x: number, y: number) => depth[y * avatarGridSize + x] ?? 0

  const pixels: [number, number, number][] = []
  for (let y = 1; y <= 30; y += 1) {
    for (let x = 1; x <= 30; x += 1) {
      const own = depthAt(x, y)
      if (own === 0) continue
      let light: number
      if (shape.id === 'ball') {
        const u = (x - 15.5) / build.width
        const v = (y - 15.5) / build.height
        light = -0.46 * u - 0.55 * v + 0.65 * Math.sqrt(Math.max(0, 1 - u * u - v * v))
      } else {
        light =
          0.32 +
          0.17 * (depthAt(x + 1, y) - depthAt(x - 1, y)) +
          0.21 * (depthAt(x, y + 1) - depthAt(x, y - 1)) +
          0.045 * own
      }
      const jitter = (draw() - 0.5) * 0.38
      let shade = clampShade(Math.floor((light + 0.25 + jitter) * 4.5))
      if (draw() < 0.13) shade = clampShade(shade + (draw() > 0.5 ? 1 : -1))
      if (shape.id === 'gem') {
        if (x < 15 && y < 12) shade = clampShade(shade + 1)
        else if (x > 19) shade = clampShade(shade - 1)
      }
      if (shape.id === 'mushroom' && y < 18) shade = Math.max(3, shade)
      pixels.push([x, y, shade])
    }
  }

  return {
    version: 2,
    seed,
    palette: Math.min(5, Math.max(0, Math.trunc(palette) || 0)),
    name,
    shape: shape.id,
    topping: (pixelAvatarToppings.find(({ id }) => id === toppingId) ?? pixelAvatarToppings[0]).id,
    top: Math.min(...pixels.filter(([x]) => x >= 12 && x <= 19).map(([, y]) => y)),
    faceY: shape.faceY,
    eyeGap: shape.id === 'ball' ? ballEyeGap : 3,
    freckles,
    phase: build.phase,
    pixels,
  }
}

/** For every cell inside the outline, how far the nearest cell outside lies; 0 outside. */
function measureDepth(isInside: (x: number, y: number) => boolean): Float64Array {
  const size = avatarGridSize
  const depthInColumn = new Uint8Array(size * size)
  for (let x = 1; x < size - 1; x += 1) {
    for (let y = 1, depth = 0; y < size - 1; y += 1) {
      depth = isInside(x, y) ? depth + 1 : 0
      depthInColumn[y * size + x] = depth
    }
    for (let y = size - 2, depth = 0; y > 0; y -= 1) {
      const fromAbove = depthInColumn[y * size + x]!
      depth = fromAbove === 0 ? 0 : depth + 1
      depthInColumn[y * size + x] = Math.min(fromAbove, depth)
    }
  }
  return Float64Array.from(depthInColumn, (own, cell) => {
    let nearest = own * own
    // The edge of the grid is always outside, so the search ends before it.
    for (let step = 1; step * step < nearest; step += 1) {
      const beside = Math.min(depthInColumn[cell - step]!, depthInColumn[cell + step]!)
      nearest = Math.min(nearest, step * step + beside * beside)
    }
    return Math.sqrt(nearest)
  })
}

/** The character of an agent. What is pinned changes nothing else about it. */
export function resolvePixelAvatar(seed: string, choice: PixelChoice = {}): PixelAvatarRecord {
  if (seed === productSeed) return generatePixelAvatar()
  const draw = seededRandom(`${seed}:identity`)
  const palette = Math.floor(draw() * 6)
  const shape = pixelAvatarShapes[Math.floor(draw() * 12)]
  const topping = pixelAvatarToppings[Math.floor(draw() * 5)]
  return generatePixelAvatar(
    seed,
    choice.palette === undefined ? palette : pixelAvatarPalettes.findIndex(({ id }) => id === choice.palette),
    choice.shape ?? shape?.id,
    choice.topping ?? topping?.id,
  )
}
