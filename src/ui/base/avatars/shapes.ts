/** What the seed varies in the outline of some shapes. */
export interface Build {
  readonly width: number
  readonly height: number
  readonly phase: number
}

type Outline = (x: number, y: number, build: Build) => boolean

const inEllipse = (x: number, y: number, cx: number, cy: number, rx: number, ry: number) =>
  ((x - cx) / rx) ** 2 + ((y - cy) / ry) ** 2 <= 1

const isWithin = (x: number, y: number, radius: number) => Math.hypot(x - 15.5, y - 16) <= radius
const angleOf = (x: number, y: number) => Math.atan2(y - 16, x - 15.5)

const ball: Outline = (x, y, { width, height, phase }) => {
  const u = (x - 15.5) / width
  const v = (y - 15.5) / height
  return u * u + v * v <= 1 + 0.035 * Math.sin(7 * Math.atan2(v, u) + phase)
}

const blob: Outline = (x, y, { phase }) => {
  const angle = angleOf(x, y)
  return isWithin(x, y, 11.5 + 2 * Math.sin(3 * angle + phase) + 0.6 * Math.cos(5 * angle))
}

const star: Outline = (x, y) => {
  const turn = Math.PI * 0.4
  const part = (((angleOf(x, y) + Math.PI / 2) % turn) + turn) % turn
  const bend = Math.min(part, turn - part)
  const radius = (14 * 8.4 * Math.sin(Math.PI / 5)) / (8.4 * Math.sin(Math.PI / 5 - bend) + 14 * Math.sin(bend))
  return isWithin(x, y, radius)
}

const cloud: Outline = (x, y) =>
  inEllipse(x, y, 15.5, 21, 14, 8) ||
  inEllipse(x, y, 9, 16, 7, 8) ||
  inEllipse(x, y, 19, 13, 8, 9) ||
  inEllipse(x, y, 25, 20, 5, 7)

const heart: Outline = (x, y) => {
  const u = (x - 15.5) / 12
  const v = -(y - 15) / 12
  return (u * u + v * v - 1) ** 3 - u * u * v ** 3 <= 0
}

const gem: Outline = (x, y) => y >= 4 && y <= 29 && Math.abs(x - 15.5) <= (y < 11 ? 7 + 0.9 * (y - 4) : 0.72 * (30 - y))

const ghost: Outline = (x, y) =>
  (inEllipse(x, y, 15.5, 15, 11.5, 12) || (Math.abs(x - 15.5) <= 11.5 && y >= 15)) &&
  y <= 26 + 2 * Math.cos(((x - 5) * Math.PI) / 5)

const mushroom: Outline = (x, y) =>
  (inEllipse(x, y, 15.5, 15, 14, 11) && y <= 18) || (y >= 17 && y <= 29 && Math.abs(x - 15.5) <= 5 + 0.16 * (y - 17))

const cat: Outline = (x, y) =>
  inEllipse(x, y, 15.5, 18, 12, 11) ||
  (y >= 2 && y <= 13 && ((x >= 5 && x <= 5 + 0.8 * (y - 2)) || (x >= 26 - 0.8 * (y - 2) && x <= 26)))

const bunny: Outline = (x, y) =>
  inEllipse(x, y, 15.5, 20, 11, 9.5) || inEllipse(x, y, 10, 9, 4, 8) || inEllipse(x, y, 21, 8, 3.5, 8)

const squircle: Outline = (x, y) => ((x - 15.5) / 12) ** 4 + ((y - 16) / 12) ** 4 <= 1

const flower: Outline = (x, y) => isWithin(x, y, 11.3 + 2.5 * Math.cos(6 * angleOf(x, y)))

/** The order is part of the seeded choice: never reorder it. */
export const pixelAvatarShapes = [
  { id: 'ball', label: 'Orbit', faceY: 15, isInside: ball },
  { id: 'blob', label: 'Blob', faceY: 16, isInside: blob },
  { id: 'star', label: 'Star', faceY: 15, isInside: star },
  { id: 'cloud', label: 'Cloud', faceY: 18, isInside: cloud },
  { id: 'heart', label: 'Heart', faceY: 14, isInside: heart },
  { id: 'gem', label: 'Gem', faceY: 14, isInside: gem },
  { id: 'ghost', label: 'Ghost', faceY: 15, isInside: ghost },
  { id: 'mushroom', label: 'Shroom', faceY: 12, isInside: mushroom },
  { id: 'cat', label: 'Kitten', faceY: 16, isInside: cat },
  { id: 'bunny', label: 'Bunny', faceY: 19, isInside: bunny },
  { id: 'squircle', label: 'Mochi', faceY: 16, isInside: squircle },
  { id: 'flower', label: 'Bloom', faceY: 15, isInside: flower },
] as const

export type ShapeId = (typeof pixelAvatarShapes)[number]['id']
