/** For what is only kept to show it sooner next time: the service has it all. */
export function saveQuietly(save: Promise<unknown> | undefined, what: string): void {
  save?.catch((error: unknown) => console.warn(`${what} could not be saved locally`, error))
}
