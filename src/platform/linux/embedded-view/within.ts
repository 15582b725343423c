import { pause } from '#shared/clock.ts'

/** Thrown when a page has not answered in time. */
export class SilentPage extends Error {
  constructor() {
    super('The page does not answer')
  }
}

/** A page in an endless loop never answers. */
export async function within<Result>(ms: number, answer: Promise<Result>): Promise<Result> {
  const waiting = new AbortController()
  const late = pause(ms, waiting.signal).then(() => {
    throw new SilentPage()
  })
  late.catch(() => undefined)
  try {
    return await Promise.race([answer, late])
  } finally {
    waiting.abort()
  }
}
