export type WithSlot = <T>(work: () => Promise<T>, signal?: AbortSignal) => Promise<T>

/** Lets at most `count` pieces of work run at once. The others wait in the order in which they came. */
export function createSlots(count: number): WithSlot {
  let free = count
  const waiting: (() => void)[] = []

  const take = (signal: AbortSignal | undefined) =>
    new Promise<void>((resolve, reject) => {
      if (free > 0) {
        free--
        return resolve()
      }
      const enter = () => {
        signal?.removeEventListener('abort', leave)
        resolve()
      }
      const leave = () => {
        waiting.splice(waiting.indexOf(enter), 1)
        reject(signal!.reason)
      }
      waiting.push(enter)
      signal?.addEventListener('abort', leave, { once: true })
    })

  const giveBack = () => {
    const next = waiting.shift()
    if (next) next()
    else free++
  }

  return async (work, signal) => {
    signal?.throwIfAborted()
    await take(signal)
    try {
      signal?.throwIfAborted()
      return await work()
    } finally {
      giveBack()
    }
  }
}
