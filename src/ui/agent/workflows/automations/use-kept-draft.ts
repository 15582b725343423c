import { keptValuesOf, useKeptState } from '#ui/base/common/kept-state.ts'

/** What somebody writes in a form stays when its view is closed, until they save or cancel it, which has to `forget` it. */
export function useKeptDraft<Draft extends object>(keptBy: object | undefined, name: string, start: () => Draft) {
  const [draft, setDraft] = useKeptState(keptBy, name, start)
  return {
    draft,
    change: (next: Partial<Draft>) => setDraft((known) => ({ ...known, ...next })),
    forget() {
      if (keptBy) keptValuesOf(keptBy).delete(name)
    },
  }
}
