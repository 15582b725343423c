import type { WindowAppearance } from '#bridge/records.ts'
import { isObject, isOneOf } from '#shared/checks.ts'
import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'

export const defaultAppearance: WindowAppearance = {
  mode: 'system',
  background: '#fafafa',
  foreground: '#242424',
  titleBar: '#eeeeee',
  translucent: true,
}

const isColor = (value: unknown): value is string => typeof value === 'string' && /^#[0-9a-f]{6}$/i.test(value)

export function validateAppearance(value: unknown): WindowAppearance {
  if (isObject(value)) {
    const { mode, background, foreground, titleBar, translucent } = value
    if (
      isOneOf(['system', 'light', 'dark'], mode) &&
      isColor(background) &&
      isColor(foreground) &&
      isColor(titleBar) &&
      typeof translucent === 'boolean'
    ) {
      return { mode, background, foreground, titleBar, translucent }
    }
  }
  throw new Error('Invalid appearance')
}

export interface AppearanceStore extends ReadableStore<WindowAppearance> {
  /** Takes what the page sent; the window follows. */
  change(appearance: unknown): void
}

export function createAppearanceStore(): AppearanceStore {
  const store = createSnapshotStore(defaultAppearance)
  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    change: (value) => store.set(validateAppearance(value)),
  }
}
