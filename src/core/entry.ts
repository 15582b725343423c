import { resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { createLinuxPlatform } from '#platform/linux/create-platform.ts'
import manifest from '../../package.json' with { type: 'json' }
import { buildSettings } from '#shared/build-settings.ts'
import { findShippedRuntime } from './runtime-archive/pin.ts'
import { setUpApplication } from './setup/application-setup.ts'
import { chooseRole } from './setup/roles.ts'
import { chooseSecretStoreBackend } from './setup/secret-store-backend.ts'
import { defaultAppearance } from './window/appearance.ts'

const isBundled = !import.meta.url.endsWith('.ts')
const beside = (path: string) => new URL(path, import.meta.url)
const buildFolder = resolve(process.env.QUILLMAR_BUILD_DIR ?? 'dist')
const paths = isBundled
  ? { pageFolder: fileURLToPath(beside('../ui')), cacheWorker: beside('./cache-worker.mjs') }
  : { pageFolder: resolve(buildFolder, 'ui'), cacheWorker: beside('../cache-worker/main.ts') }

async function start(): Promise<void> {
  if (process.platform !== 'linux') throw new Error('This build of Quillmar runs on Linux.')
  const platform = createLinuxPlatform({
    version: manifest.version,
    // Replaced by its value when a package is built.
    isPackaged: process.env.QUILLMAR_PACKAGED === '1',
    resourcesFolder: fileURLToPath(beside(isBundled ? '../resources' : '../../resources')),
  })
  chooseSecretStoreBackend(platform.app, process.platform, process.env)
  const role = chooseRole(platform.app.arguments, process.platform)
  if (role !== 'application') throw new Error(`This build of Quillmar has no ${role} process.`)
  const setup = await setUpApplication(platform, process.env)
  if (!setup) return platform.app.quit()
  // The window's process takes longer to start than everything else together, so even our own code comes after it.
  platform.windows.prepare({
    title: setup.identity.name,
    pageOrigin: buildSettings.pageOrigin,
    backgroundColor: defaultAppearance.background,
  })
  const { startApplication } = await import('./application.ts')
  // Replaced by its text when the application is built.
  const runtime = findShippedRuntime(process.env.QUILLMAR_RUNTIME, platform.app.folder('resources'), process.env)
  await startApplication(platform, setup, { ...paths, runtime })
}

try {
  await start()
} catch (error) {
  console.error(error instanceof Error ? error.message : error)
  process.exit(1)
}
