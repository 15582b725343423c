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

const drawFrame = (frame: number) =>
  cells.flatMap((y) =>
    cells
      .filter((x) => !isCorner(x, y))
      .map((x) => `<circle cx="${5 * frame + x + 0.5}" cy="${y + 0.5}" r=".36" opacity="${opacityAt(x, y, frame)}"/>`),
  )

const strip = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${5 * frames} 5">${Array.from({ length: frames }, (_, frame) => drawFrame(frame).join('')).join('')}</svg>`

/** Moved on behind a window of one frame, since dots that blink by themselves keep the page busy at every refresh. */
const film = {
  width: `${100 * frames}%`,
  mask: `url("data:image/svg+xml,${encodeURIComponent(strip)}") 0 0 / 100% 100%`,
}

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
    <span aria-hidden dir="ltr" className={mergeClassNames('block shrink-0 overflow-hidden', sizes[size], className)}>
      <span
        className="block h-full animate-[tui-film_1s_steps(8)_infinite] bg-current motion-reduce:animate-none"
        style={film}
      />
    </span>
  )
}
