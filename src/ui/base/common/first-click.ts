/** Of a double click only the first one counts: when the second comes, something else may stand in the same place. */
export const onFirstClick =
  (action: () => unknown) =>
  ({ detail }: { readonly detail: number }): void => {
    if (detail < 2) action()
  }
