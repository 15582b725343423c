let clicked: unknown = null

/** For what means something else after the first click of a double click. `stray-clicks.ts` takes care of the rest. */
export const onFirstClick =
  (action: () => unknown) =>
  ({ detail, currentTarget }: { readonly detail: number; readonly currentTarget: unknown }): void => {
    // The browser counts the clicks at one place, where something else may stand by now.
    const isFirst = detail < 2 || currentTarget !== clicked
    clicked = currentTarget
    if (isFirst) action()
  }
