/** For work that nobody waits for and whose failure changes nothing. */
export function ignoreFailure(work: Promise<unknown> | undefined): void {
  work?.catch(() => undefined)
}
