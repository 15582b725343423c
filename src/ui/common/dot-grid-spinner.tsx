import { mergeClassNames } from '../kit/core/merge-class-names.ts'

interface Dot {
  readonly x: number
  readonly y: number
  /** Null for the still dot in the middle. */
  readonly delay: string | null
  readonly opacity: number
}

/** Four arms that turn: each dot blinks at the moment at which an arm passes it. */
function dotAt(x: number, y: number): Dot {
  const place = { x: x + 0.5, y: y + 0.5 }
  if (x === 2 && y === 2) return { ...place, delay: null, opacity: 0.66 }
  const turn = 4 * Math.atan2(y - 2, x - 2)
  // Rounded first: a phase that misses a whole turn by a hair would start a whole cycle off.
  const phase = Number((turn / (2 * Math.PI)).toFixed(6))
  const offset = 1 - (phase - Math.floor(phase))
  const nearness = Math.cos(turn)
  return {
    ...place,
    delay: `-${offset.toFixed(6)}s`,
    opacity: nearness > 0.48 ? 0.94 : nearness > 0.1 ? 0.34 : 0.08,
  }
}

const cells = [0, 1, 2, 3, 4]
const isCorner = (x: number, y: number) => x % 4 === 0 && y % 4 === 0
const dots = cells.flatMap((y) => cells.filter((x) => !isCorner(x, y)).map((x) => dotAt(x, y)))

const sizes = { sm: 'size-[15px]', md: 'size-5' }

/** Somebody is at work. Decoration: the text beside it says so. */
export function DotGridSpinner({
  size = 'sm',
  className,
}: {
  size?: keyof typeof sizes
  className?: string | undefined
}) {
  return (
    <svg
      viewBox="0 0 5 5"
      aria-hidden
      className={mergeClassNames('block shrink-0 fill-current', sizes[size], className)}
    >
      {dots.map(({ x, y, delay, opacity }) => (
        <circle
          key={`${x}:${y}`}
          cx={x}
          cy={y}
          r={0.36}
          fillOpacity={opacity}
          className={delay === null ? undefined : 'animate-blade motion-reduce:animate-none'}
          style={delay === null ? undefined : { animationDelay: delay }}
        />
      ))}
    </svg>
  )
}
