import { useState } from 'react'
import type { WindowMaterialState } from '#bridge/records.ts'
import { pageBridge } from '../common/page-bridge.ts'
import { useMountEffect } from '../kit/core/use-mount-effect.ts'

export function useWindowMaterial(): WindowMaterialState['material'] {
  const [material, setMaterial] = useState<WindowMaterialState['material']>('opaque')
  useMountEffect(() => {
    // A pushed state is newer than the answer to the question asked here.
    let isSettled = false
    const unsubscribe = pageBridge.onWindowMaterial?.((state) => {
      isSettled = true
      setMaterial(state.material)
    })
    pageBridge.windowMaterial?.().then(
      (state) => {
        if (!isSettled) setMaterial(state.material)
      },
      () => undefined,
    )
    return () => {
      isSettled = true
      unsubscribe?.()
    }
  })
  return material
}
