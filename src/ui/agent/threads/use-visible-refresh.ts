import { useEffect, useRef, useState } from 'react'
import { errorText } from '#shared/api-error.ts'
import { isPageSeen, onAttentionChange } from '#ui/base/common/page-attention.ts'

interface Refresh<T> {
  readonly load: () => Promise<T>
  /** Whether what is loaded can still change. */
  readonly needsRefresh: (data: T | null) => boolean
  readonly periodMs: number
}

export interface Refreshed<T> {
  readonly data: T | null
  readonly error: string | null
  /** Loads, also when nothing more is expected. */
  readonly retry: () => void
}

const longestPauseMs = 60_000

/** Keeps a value fresh while somebody can see it. One load runs at a time, and what fails is tried less and less often. */
export function useVisibleRefresh<T>(refresh: Refresh<T>): Refreshed<T> {
  const [state, setState] = useState<Omit<Refreshed<T>, 'retry'>>({ data: null, error: null })
  const latest = useRef({ refresh, data: state.data })
  const check = useRef((_isForced: boolean) => {})
  useEffect(() => {
    latest.current = { refresh, data: state.data }
  })
  useEffect(() => {
    let isStopped = false
    let isLoading = false
    let isAwaited = false
    let pauseMs = 0
    let failedAt = 0
    const run = async (isForced: boolean) => {
      const { refresh: current, data } = latest.current
      const isDue = isPageSeen() && Date.now() - failedAt >= pauseMs && current.needsRefresh(data)
      if (isStopped || (!isForced && !isDue)) return
      if (isLoading) {
        isAwaited ||= isForced
        return
      }
      isLoading = true
      try {
        const next = await current.load()
        pauseMs = 0
        if (!isStopped) setState({ data: next, error: null })
      } catch (error) {
        pauseMs = Math.min(longestPauseMs, 2 * pauseMs || current.periodMs)
        failedAt = Date.now()
        if (!isStopped) setState((before) => ({ ...before, error: errorText(error, 'Failed to refresh status') }))
      }
      isLoading = false
      if (isAwaited) {
        isAwaited = false
        void run(true)
      }
    }
    check.current = (isForced) => void run(isForced)
    const wake = () => void run(false)
    wake()
    const timer = setInterval(wake, latest.current.refresh.periodMs)
    const stopListening = onAttentionChange(wake)
    return () => {
      isStopped = true
      clearInterval(timer)
      stopListening()
    }
  }, [])
  const [retry] = useState(() => () => check.current(true))
  return { ...state, retry }
}
