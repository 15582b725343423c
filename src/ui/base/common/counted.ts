import { lazily } from '#shared/lazily.ts'

const number = lazily(() => new Intl.NumberFormat('en-US'))

/** The first formatter that a page makes takes it many milliseconds, which a start would wait for. */
export const formatCount = (count: number): string =>
  Number.isInteger(count) && Math.abs(count) < 1000 ? String(count) : number().format(count)

export const counted = (count: number, one: string, several = `${one}s`): string =>
  `${formatCount(count)} ${count === 1 ? one : several}`
