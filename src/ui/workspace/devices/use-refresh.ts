import { useRef } from 'react'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { useAction } from '#ui/base/common/use-action.ts'
import { useMountEffect } from '#ui/base/kit/core/use-mount-effect.ts'
import type { DeviceRegistry } from '#ui/state/cache/types.ts'
import { readRegistry } from './registry.ts'
import type { Connection } from './this-computer/connection.ts'

/**
 * Reads the computers anew, and lets the core see after this computer's connection. Also whenever the person comes back
 * to the window. Asked meanwhile, it runs once more: what was read may be older than the question.
 */
export function useRefresh(registry: DeviceRegistry, connection: Connection, onRead: () => void) {
  const { pending, run } = useAction()
  const isAsked = useRef(false)
  const isOpen = useRef(true)

  function refresh(): void {
    if (!isOpen.current) return
    isAsked.current = true
    void run(async (signal) => {
      while (isAsked.current && !signal.aborted) {
        isAsked.current = false
        const recheck = pageBridge.recheckDevice?.().catch(() => false)
        await readRegistry(registry)
        onRead()
        if (!(await recheck) || signal.aborted) continue
        await Promise.all([readRegistry(registry), connection.read()])
      }
    })
  }

  useMountEffect(() => {
    isOpen.current = true
    const onFocus = () => refresh()
    addEventListener('focus', onFocus)
    return () => {
      isOpen.current = false
      removeEventListener('focus', onFocus)
    }
  })

  return { refresh, isRefreshing: pending }
}
