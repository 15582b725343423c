import { useEffect, type EffectCallback } from 'react'

/** Runs `effect` once after the component mounts, and the clean-up that it returns when the component unmounts. */
export function useMountEffect(effect: EffectCallback) {
  // oxlint-disable-next-line react/exhaustive-deps -- the effect of the first render is the one meant
  useEffect(effect, [])
}
