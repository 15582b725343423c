/** The second click of a double click would take the first one back, or press what has come to the same place since. */
export const onFirstClick =
  (action: () => unknown) =>
  ({ detail }: { readonly detail: number }): void => {
    if (detail < 2) action()
  }
