import type { ModelChoice } from '#ui/state/api/records.ts'
import type { Speed } from '#ui/state/delivery/types.ts'

const faster = ['fast', 'ultrafast'] as const

export const offersSpeed = (choice: ModelChoice | undefined, speed: Speed): boolean =>
  speed === 'regular' || (choice?.speeds.includes(speed) ?? false)

/** The next of the speeds that the model offers. */
export function nextSpeed(choice: ModelChoice | undefined, speed: Speed): Speed {
  const offered: Speed[] = ['regular', ...faster.filter((one) => offersSpeed(choice, one))]
  const place = offered.indexOf(speed)
  return place < 0 ? 'regular' : offered[(place + 1) % offered.length]!
}

const now: Readonly<Record<Speed, string>> = {
  regular: '',
  fast: 'Fast is on: OpenAI priority processing, 2× price. ',
  ultrafast: 'Ultrafast is on: OpenAI’s quickest tier, 6× price. ',
}
const then: Readonly<Record<Speed, string>> = {
  regular: 'Click to turn off',
  fast: 'Turn on Fast: OpenAI priority processing, 2× price',
  ultrafast: 'Click for Ultrafast: 6× price',
}

export function speedButtonTitle(choice: ModelChoice | undefined, speed: Speed): string {
  if (!offersSpeed(choice, 'fast')) {
    if (speed === 'regular') return 'Fast mode isn’t available for this model'
    return `This model no longer offers ${speed === 'fast' ? 'Fast' : 'Ultrafast'}. Click to turn it off`
  }
  if (choice?.provider === 'openai') return now[speed] + then[nextSpeed(choice, speed)]
  const effect = 'highest throughput, may switch models, costs vary'
  return speed === 'regular' ? `Turn on fast mode: ${effect}` : `Fast mode is on: ${effect}`
}
