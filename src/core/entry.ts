import { resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { createLinuxPlatform } from '#platform/linux/create-platform.ts'
import manifest from '../../package.json' with { type: 'json' }
import { buildSettings } from '#shared/build-settings.ts'
import { findShippedRuntime, type ShippedRuntime } from './runtime-archive/pin.ts'
import { setUpApplication } from './setup/application-setup.ts'
import { chooseRole } from './setup/roles.ts'
import { chooseSecretStoreBackend } from './setup/secret-store-backend.ts'
import { createToast } from './toast.ts'
import { defaultAppearance } from './window/appearance.ts'

const isBundled = !import.meta.url.endsWith('.ts')
const beside = (path: string) => new URL(path, import.meta.url)
const buildFolder = resolve(process.env.QUILLMAR_BUILD_DIR || 'dist')
const paths = isBundled
  ? { pageFolder: fileURLToPath(beside('../ui')), cacheWorker: beside('./cache-worker.mjs') }
  : { pageFolder: resolve(buildFolder, 'ui'), cacheWorker: beside('../cache-worker/main.ts') }

// Replaced by its value when a package is built.
const isPackaged = process.env.QUILLMAR_PACKAGED === '1'
/** Where the package puts them, as seen from here. */
const installed = { menuEntry: manifest.name, launcher: fileURLToPath(beside(`../../../bin/${manifest.name}`)) }
const platform = createLinuxPlatform({
  version: manifest.version,
  isPackaged,
  resourcesFolder: fileURLToPath(beside(isBundled ? '../resources' : '../../resources')),
  ...(isPackaged && installed),
})

const role = chooseRole(platform.app.arguments, process.platform)

async function start(): Promise<void> {
  // Left over in somebody's shell, it would hand the sign-in to anybody on the line.
  delete process.env.NODE_TLS_REJECT_UNAUTHORIZED
  if (process.platform !== 'linux') throw new Error('This build of Quillmar runs on Linux.')
  chooseSecretStoreBackend(platform.app, process.platform, process.env)
  // Replaced by its text when the application is built.
  const { isPackaged, folder } = platform.app
  // A package knows its own runtime, whatever is left over in somebody's shell.
  const runtime = findShippedRuntime(process.env.QUILLMAR_RUNTIME, folder('resources'), isPackaged ? {} : process.env)
  switch (role) {
    case 'device-uninstall':
      return (await import('./roles/device-uninstall.ts')).runUninstall(platform)
    case 'local-agent-background':
      return (await import('./roles/local-agent-background.ts')).runLocalAgentSupervisor(platform, runtime)
    case 'device-background':
      return (await import('./roles/device-background.ts')).runDeviceBackground(platform, runtime)
    case 'application':
      return startWindow(runtime)
  }
}

async function startWindow(runtime: ShippedRuntime | null): Promise<void> {
  const setup = await setUpApplication(platform, process.env)
  if (!setup) return platform.app.quit()
  // The window's process takes longer to start than everything else together, so even our own code comes after it.
  platform.windows.prepare({
    title: setup.identity.name,
    pageOrigin: buildSettings.pageOrigin,
    backgroundColor: defaultAppearance.background,
  })
  const { startApplication } = await import('./application.ts')
  await startApplication(platform, setup, { ...paths, runtime })
  // People have work open by now, and one failure that nobody waits for must not take it away.
  process.on('uncaughtException', (error) => console.error('Unexpected failure:', error))
}

try {
  await start()
} catch (error) {
  const reason = error instanceof Error ? error.message : String(error)
  console.error(reason)
  // Who starts it from a menu sees no terminal.
  if (role === 'application') {
    await createToast(platform.notifier, 'Quillmar could not start', reason)
      .show()
      .catch(() => false)
  }
  process.exit(1)
}
