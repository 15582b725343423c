import type { RunCommand } from './run-command.ts'

/** One service of ours with the operating system's own tools. */
export interface LoginServiceInstaller {
  installed(): Promise<boolean>
  running(): Promise<boolean>
  /** Also starts it. */
  install(): Promise<void>
  /** Also ends it. */
  remove(): Promise<void>
}

export async function mustSucceed(
  execute: RunCommand,
  program: string,
  args: readonly string[],
  failure = 'Background startup service could not be configured',
): Promise<void> {
  if ((await execute(program, args)).code !== 0) throw new Error(failure)
}
