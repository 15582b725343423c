import { dequal } from 'dequal'

export interface SaveQueue<T> {
  /** Whether something is being saved. */
  readonly isBusy: boolean
  request(value: T): void
}

export interface SaveQueueOptions<T> {
  /** True or nothing after a success. */
  readonly save: (value: T) => Promise<boolean | void>
  /** Nothing waits any more. */
  readonly onIdle: (succeeded: boolean, last: T) => void
  readonly isEqual?: (a: T, b: T) => boolean
}

/** Saves one value at a time. Of those that come meanwhile, only the last is saved, and none after a failure. */
export function createSaveQueue<T>({ save, onIdle, isEqual = dequal }: SaveQueueOptions<T>): SaveQueue<T> {
  let isBusy = false
  let waiting: { readonly value: T } | null = null

  async function run(first: T): Promise<void> {
    isBusy = true
    let value = first
    for (;;) {
      const succeeded = await save(value).then(
        (result) => result !== false,
        () => false,
      )
      const next = waiting
      waiting = null
      if (!succeeded || !next || isEqual(next.value, value)) {
        isBusy = false
        return onIdle(succeeded, next?.value ?? value)
      }
      value = next.value
    }
  }

  return {
    get isBusy() {
      return isBusy
    },
    request(value) {
      if (isBusy) waiting = { value }
      else void run(value)
    },
  }
}
