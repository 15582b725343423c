/** The second click of a double click would take the first one back, or press what has come to the same place since. */
export const onFirstClick =
  (action: () => unknown) =>
  ({ detail }: { readonly detail: number }): void => {
    if (detail < 2) action()
  }

/** The same for switches and whatever else the library under the kit acts on by itself. */
export function ignoreSecondClick(event: { readonly detail: number; preventBaseUIHandler(): void }): void {
  if (event.detail > 1) event.preventBaseUIHandler()
}
