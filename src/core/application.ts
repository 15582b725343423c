import type { Platform } from '#platform/contract.ts'
import { buildSettings } from '#shared/build-settings.ts'
import { type BuildPaths, composeCore } from './composition.ts'
import { becomeReady, followApplicationEvents } from './lifecycle.ts'
import { setUpApplication } from './setup/application-setup.ts'
import { defaultAppearance } from './window/appearance.ts'

/** The role with the window. */
export async function startApplication(platform: Platform, paths: BuildPaths): Promise<void> {
  const setup = await setUpApplication(platform, process.env)
  if (!setup) return platform.app.quit()
  // The window's process takes longer to start than everything else together.
  platform.windows.prepare({
    title: setup.identity.name,
    pageOrigin: buildSettings.pageOrigin,
    backgroundColor: defaultAppearance.background,
  })
  const core = composeCore(platform, setup, paths)
  followApplicationEvents(core)
  try {
    await becomeReady(core)
  } catch (error) {
    // A quit meanwhile closes the window that the start still waits for.
    if (!core.quitTracker.isQuitting) throw error
  }
}
