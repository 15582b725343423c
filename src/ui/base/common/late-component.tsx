import type { ComponentType, ReactNode } from 'react'
import { lateCode, type LateCodeOptions } from './late-code.ts'

/**
 * A component that comes like `lateCode`. `fallback` stands in its place until then. Unlike a lazy one of React, it is
 * there in the first frame once its code has come, so that nothing around it jumps.
 */
export function lateComponent<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  options?: LateCodeOptions,
) {
  const useComponent = lateCode(load, options)
  function LateComponent({ fallback, ...props }: Props & { fallback: ReactNode }) {
    const Loaded = useComponent(true)
    return Loaded ? <Loaded {...(props as unknown as Props)} /> : fallback
  }
  return Object.assign(LateComponent, { fetch: useComponent.fetch })
}
