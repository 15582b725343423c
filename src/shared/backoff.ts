import { type Clock, systemClock } from './clock.ts'

/** Spreads a nominal delay over its upper half, so that clients do not come back in step. */
export function jittered(delay: number, clock: Pick<Clock, 'random'> = systemClock): number {
  return delay * (0.5 + clock.random() * 0.5)
}
