/** For what means something else after the first click of a double click. `stray-clicks.ts` takes care of the rest. */
export const onFirstClick =
  (action: () => unknown) =>
  ({ detail }: { readonly detail: number }): void => {
    if (detail < 2) action()
  }
