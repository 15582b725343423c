import { lazily } from '#shared/lazily.ts'

const number = lazily(() => new Intl.NumberFormat('en-US'))

export const formatCount = (count: number): string => number().format(count)

export const counted = (count: number, one: string, several = `${one}s`): string =>
  `${formatCount(count)} ${count === 1 ? one : several}`
