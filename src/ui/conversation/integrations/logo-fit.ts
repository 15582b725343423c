/** How a logo is moved and scaled to fill its tile. */
export interface LogoFit {
  /** The logo is a tile itself, and goes to the edges. */
  readonly fill: boolean
  readonly scale: number
  /** In percent of the image. */
  readonly x: number
  readonly y: number
}

const side = 48
const asItIs: LogoFit = { fill: false, scale: 1, x: 0, y: 0 }

interface Pixel {
  readonly r: number
  readonly g: number
  readonly b: number
  readonly alpha: number
}

const nothing: Pixel = { r: 0, g: 0, b: 0, alpha: 0 }

/** Nearly white is paper, not ink. */
const isInk = ({ r, g, b, alpha }: Pixel, above: number) => alpha > above && Math.min(r, g, b) < 240
const isSolid = (pixel: Pixel) => isInk(pixel, 200)
const isSimilar = (one: Pixel, other: Pixel) =>
  isSolid(one) &&
  isSolid(other) &&
  Math.abs(one.r - other.r) + Math.abs(one.g - other.g) + Math.abs(one.b - other.b) < 48

/** Finds the ink of a logo drawn on 48 by 48 pixels of red, green, blue and alpha. */
export function analyzeLogoFit(pixels: Uint8ClampedArray): LogoFit {
  const at = (exactX: number, exactY: number): Pixel => {
    const x = Math.round(exactX)
    const y = Math.round(exactY)
    if (x < 0 || y < 0 || x >= side || y >= side) return nothing
    const start = (y * side + x) * 4
    return { r: pixels[start]!, g: pixels[start + 1]!, b: pixels[start + 2]!, alpha: pixels[start + 3]! }
  }
  let [minX, minY, maxX, maxY] = [side, side, -1, -1]
  for (let y = 0; y < side; y++)
    for (let x = 0; x < side; x++) {
      if (!isInk(at(x, y), 24)) continue
      minX = Math.min(minX, x)
      maxX = Math.max(maxX, x)
      minY = Math.min(minY, y)
      maxY = Math.max(maxY, y)
    }
  if (maxX < 0) return asItIs

  const width = maxX - minX + 1
  const height = maxY - minY + 1
  const size = Math.max(width, height)
  const centreX = (minX + maxX) / 2
  const centreY = (minY + maxY) / 2
  let opaque = 0
  for (let y = minY; y <= maxY; y++) for (let x = minX; x <= maxX; x++) if (at(x, y).alpha > 200) opaque++

  const hasSolidCorners = (inset: number) =>
    [minX + inset, maxX - inset].every((x) => [minY + inset, maxY - inset].every((y) => isSolid(at(x, y))))
  const inset = 0.1 * size
  const hasSolidOutline = () => {
    const length = Math.round(size - 2 * inset)
    for (let step = 0; step < length; step++) {
      const along = inset + step
      const points = [
        at(minX + along, minY + inset),
        at(minX + along, maxY - inset),
        at(minX + inset, minY + along),
        at(maxX - inset, minY + along),
      ]
      if (!points.every(isSolid)) return false
    }
    return true
  }
  const hasEvenBand = () =>
    isSimilar(at(minX + 1, centreY), at(minX + inset, centreY)) &&
    isSimilar(at(maxX - 1, centreY), at(maxX - inset, centreY)) &&
    isSimilar(at(centreX, minY + 1), at(centreX, minY + inset)) &&
    isSimilar(at(centreX, maxY - 1), at(centreX, maxY - inset))

  const isSquare = Math.abs(width - height) <= 0.04 * size
  const isDense = opaque / (width * height) >= 0.7
  const isTile = (size >= 46 && hasSolidCorners(0.06 * size)) || (hasSolidOutline() && hasEvenBand())
  const scale = Math.min(side / size, 1.4)
  const shift = (centre: number) => (0.5 - (centre + 0.5) / side) * scale * 100
  return { fill: isSquare && isDense && isTile, scale, x: shift(centreX), y: shift(centreY) }
}

export function measureLogo(image: HTMLImageElement): LogoFit {
  const { naturalWidth: width, naturalHeight: height } = image
  const canvas = document.createElement('canvas')
  canvas.width = canvas.height = side
  const context = canvas.getContext('2d', { willReadFrequently: true })
  if (!context || width === 0 || height === 0) return asItIs
  const scale = Math.min(side / width, side / height)
  const [drawnWidth, drawnHeight] = [width * scale, height * scale]
  try {
    context.drawImage(image, (side - drawnWidth) / 2, (side - drawnHeight) / 2, drawnWidth, drawnHeight)
    return analyzeLogoFit(context.getImageData(0, 0, side, side).data)
  } catch {
    // A picture from elsewhere may be shown, but not read.
    return asItIs
  }
}

export function logoFitTransform({ x, y, scale }: LogoFit): string {
  return `translate(${x.toFixed(1)}%, ${y.toFixed(1)}%) scale(${scale.toFixed(3)})`
}
