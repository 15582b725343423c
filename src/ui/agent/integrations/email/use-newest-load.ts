import { useEffect, useRef, useState } from 'react'
import { errorText } from '#shared/api-error.ts'

export type Load<T> =
  | { readonly status: 'idle' | 'loading' }
  /** The value stays while it is read again. */
  | { readonly status: 'ready'; readonly value: T; readonly isReloading: boolean }
  | { readonly status: 'failed'; readonly message: string }

/** Reads something when it is asked to. Only the newest answer counts. */
export function useNewestLoad<T>(read: (signal: AbortSignal) => Promise<T>, failure: string) {
  const [state, setState] = useState<Load<T>>({ status: 'idle' })
  const running = useRef<AbortController | null>(null)
  useEffect(() => () => running.current?.abort(), [])
  const load = () => {
    running.current?.abort()
    const { signal } = (running.current = new AbortController())
    setState((shown) => (shown.status === 'ready' ? { ...shown, isReloading: true } : { status: 'loading' }))
    read(signal).then(
      (value) => signal.aborted || setState({ status: 'ready', value, isReloading: false }),
      (error: unknown) => signal.aborted || setState({ status: 'failed', message: errorText(error, failure) }),
    )
  }
  return { state, load }
}
