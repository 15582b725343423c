/** Text must reach this contrast against its background. */
export const textContrast = 4.5
/** Edges of controls and large marks must reach this one. */
export const edgeContrast = 3

const white = '#ffffff'
const black = '#000000'
const ink = '#171717'

type Channels = readonly [red: number, green: number, blue: number]

const hexColor = /^#[0-9a-f]{6}$/i

export function isHexColor(value: unknown): value is string {
  return typeof value === 'string' && hexColor.test(value)
}

/** Takes what people type for a colour, `#RGB` and a missing "#" included; null when it is none. */
export function normalizeHexColor(text: string): string | null {
  const digits = text.trim().replace(/^#/, '').toLowerCase()
  const full = /^[0-9a-f]{3}$/.test(digits) ? digits.replace(/./g, '$&$&') : digits
  return isHexColor(`#${full}`) ? `#${full}` : null
}

function channels(color: string): Channels {
  const value = Number.parseInt(color.slice(1), 16)
  return [value >> 16, (value >> 8) & 255, value & 255]
}

/** Moves `from` towards `to` by a fraction; both are "#" and six digits, and so is the result. */
export function mixColor(from: string, to: string, fraction: number): string {
  const end = channels(to)
  const mixed = channels(from).map((start, index) => Math.round(start + (end[index]! - start) * fraction))
  return `#${mixed.map((channel) => channel.toString(16).padStart(2, '0')).join('')}`
}

/** How much light a channel gives. A start compares hundreds of colours before the page stands. */
const channelLight = Float64Array.from({ length: 256 }, (_, channel) => {
  const share = channel / 255
  return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4
})

function luminance(color: string): number {
  const [red, green, blue] = channels(color)
  return 0.2126 * channelLight[red]! + 0.7152 * channelLight[green]! + 0.0722 * channelLight[blue]!
}

const contrastOf = (first: number, second: number): number =>
  (Math.max(first, second) + 0.05) / (Math.min(first, second) + 0.05)

/** The WCAG 2 contrast ratio, from 1 to 21. */
export const contrastRatio = (first: string, second: string): number => contrastOf(luminance(first), luminance(second))

/** White or a dark ink; either always reaches the contrast for text. */
export function bestTextColor(background: string): string {
  if (contrastRatio(white, background) >= contrastRatio(black, background)) return white
  return contrastRatio(ink, background) >= textContrast ? ink : black
}

/** The first colour on the way from `start` to `toward` that reaches the contrast with each ground, else `toward`. */
export function reachContrast(
  start: string,
  toward: string,
  target: number,
  grounds: readonly string[] = [start],
): string {
  const steps = 255
  const groundLights = grounds.map(luminance)
  for (let step = 0; step < steps; step++) {
    const color = mixColor(start, toward, step / steps)
    const light = luminance(color)
    if (groundLights.every((ground) => contrastOf(light, ground) >= target)) return color
  }
  return toward
}
