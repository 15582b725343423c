import type { WindowMaterialState } from '#bridge/records.ts'

export type MaterialKind = 'liquid-glass' | 'vibrancy' | 'none'

export function majorVersion(osVersion: string): number {
  return Number(osVersion.split('.', 1)[0])
}

export function chooseWindowMaterial(platform: NodeJS.Platform, osVersion: string): MaterialKind {
  if (platform !== 'darwin') return 'none'
  return majorVersion(osVersion) >= 26 ? 'liquid-glass' : 'vibrancy'
}

export const clearBackground = '#00000000'

export function firstBackground(kind: MaterialKind): string {
  return kind === 'none' ? '#fafafa' : clearBackground
}

/** The native glass behind one window. */
export interface GlassLayer {
  /** Gives the view's id, negative when it failed. */
  add(cornerRadius: number): number
  setVariant(view: number, variant: number): void
  setSubdued(view: number, level: number): void
}

interface MaterialCollaborators {
  readonly kind: MaterialKind
  /** Absent where the system or its add-on is missing; the window is opaque then. */
  readonly glass?: GlassLayer | undefined
  readonly setVibrancy?: ((vibrancy: 'sidebar' | null) => void) | undefined
  preferences(): { readonly reducedTransparency: boolean; readonly highContrast: boolean }
  publish(material: WindowMaterialState['material']): void
}

export interface WindowMaterial {
  update(): void
  /** The system resets part of the glass whenever the window loses focus. */
  blurred(): void
}

const glassVariant = 16

function createGlass(layer: GlassLayer | undefined) {
  let view: number | null = null
  let isTried = false
  let canSubdue = true

  function subdue(): void {
    if (view === null || !canSubdue) return
    try {
      layer?.setSubdued(view, 0)
    } catch {
      canSubdue = false
    }
  }

  return {
    /** Added once and kept; a failure is final. */
    isPresent(): boolean {
      if (isTried) return view !== null
      isTried = true
      try {
        const added = layer?.add(0) ?? -1
        if (added < 0) return false
        layer?.setVariant(added, glassVariant)
        view = added
      } catch {
        return false
      }
      subdue()
      return true
    },
    subdue,
  }
}

function createVibrancy(set: MaterialCollaborators['setVibrancy']) {
  let last: { readonly wanted: boolean; readonly result: boolean } | null = null
  return (wanted: boolean): boolean => {
    if (last?.wanted === wanted) return last.result
    let result = false
    try {
      set?.(wanted ? 'sidebar' : null)
      result = wanted && set !== undefined
    } catch {
      // The window stays opaque.
    }
    last = { wanted, result }
    return result
  }
}

export function createWindowMaterial(collaborators: MaterialCollaborators): WindowMaterial {
  const { kind, preferences, publish } = collaborators
  const glass = createGlass(collaborators.glass)
  const vibrancy = createVibrancy(collaborators.setVibrancy)
  return {
    update() {
      const { reducedTransparency, highContrast } = preferences()
      const isWanted = kind !== 'none' && !reducedTransparency && !highContrast
      const isGlass = kind === 'vibrancy' ? vibrancy(isWanted) : isWanted && glass.isPresent()
      publish(isGlass ? 'glass' : 'opaque')
    },
    blurred() {
      if (kind === 'liquid-glass') glass.subdue()
    },
  }
}
