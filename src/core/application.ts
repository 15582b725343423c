import type { Platform } from '#platform/contract.ts'
import type { BuildPaths } from './build-files.ts'
import { composeCore } from './composition.ts'
import { becomeReady, followApplicationEvents } from './lifecycle.ts'
import type { ApplicationSetup } from './setup/application-setup.ts'

/** The role with the window. */
export async function startApplication(platform: Platform, setup: ApplicationSetup, paths: BuildPaths): Promise<void> {
  const core = composeCore(platform, setup, paths)
  followApplicationEvents(core)
  try {
    await becomeReady(core)
  } catch (error) {
    // A quit meanwhile closes the window that the start still waits for.
    if (!core.quitTracker.isQuitting) throw error
  }
}
