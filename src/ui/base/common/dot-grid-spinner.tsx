import { mergeClassNames } from '../kit/core/merge-class-names.ts'

const frames = 8

/** Four arms that turn: a dot is lit while one of them passes it. */
function opacityAt(x: number, y: number, frame: number): number {
  if (x === 2 && y === 2) return 0.66
  const phase = (4 * Math.atan2(y - 2, x - 2)) / (2 * Math.PI)
  // Rounded first: a time that misses a whole turn by a hair would start a whole cycle off.
  const time = Number((frame / frames - phase + 3).toFixed(6)) % 1
  const distance = Math.min(time, 1 - time)
  return distance < 0.171 ? 0.94 : distance < 0.235 ? 0.34 : 0.08
}

const cells = [0, 1, 2, 3, 4]
const isCorner = (x: number, y: number) => x % 4 === 0 && y % 4 === 0

/** One path for each opacity: all dots of all frames that have it, side by side. */
function drawStrip() {
  const dots = new Map<number, string>()
  for (let frame = 0; frame < frames; frame++)
    for (const y of cells)
      for (const x of cells) {
        if (isCorner(x, y)) continue
        const opacity = opacityAt(x, y, frame)
        const dot = `M${5 * frame + x + 0.14} ${y + 0.5}a.36 .36 0 1 0 .72 0a.36 .36 0 1 0-.72 0`
        dots.set(opacity, (dots.get(opacity) ?? '') + dot)
      }
  return [...dots]
}

const strip = drawStrip()

const sizes = { sm: 'size-[15px]', md: 'size-5' }

/**
 * Somebody is at work. Decoration: the text beside it says so.
 *
 * A strip of frames, painted once, moves on behind a window of one frame. Dots that blink by themselves, or a mask over
 * the strip, would keep the machine busy all day long.
 */
export function DotGridSpinner({
  size = 'sm',
  className,
}: {
  size?: keyof typeof sizes
  className?: string | undefined
}) {
  return (
    <span aria-hidden dir="ltr" className={mergeClassNames('block shrink-0 overflow-hidden', sizes[size], className)}>
      <span
        className="block h-full animate-[tui-film_1s_steps(8)_infinite] motion-reduce:animate-none"
        style={{ width: `${100 * frames}%` }}
      >
        <svg viewBox={`0 0 ${5 * frames} 5`} className="block size-full fill-current">
          {strip.map(([opacity, dots]) => (
            <path key={opacity} d={dots} fillOpacity={opacity} />
          ))}
        </svg>
      </span>
    </span>
  )
}
