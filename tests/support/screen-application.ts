#!/usr/bin/env node
/** The application as it is where agents may control the screen. What the person allows there lies in a file. */
import { readFileSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { startApplication } from '#core/application.ts'
import { findShippedRuntime } from '#core/runtime-archive/pin.ts'
import { setUpApplication } from '#core/setup/application-setup.ts'
import { chooseSecretStoreBackend } from '#core/setup/secret-store-backend.ts'
import type { ScreenControl, ScreenPermissions } from '#platform/contract.ts'
import { createEvent } from '#platform/event.ts'
import { createLinuxPlatform } from '#platform/linux/create-platform.ts'

const file = process.env.SCREEN_PERMISSIONS!
const permissions = () => JSON.parse(readFileSync(file, 'utf8')) as ScreenPermissions
const allow = (more: Partial<ScreenPermissions>) => writeFileSync(file, JSON.stringify({ ...permissions(), ...more }))

const never = createEvent().subscribe
const screenControl: ScreenControl = {
  driver: { resourceName: 'driver', source: { driverVersion: '1.0.0', archiveSha256: '0'.repeat(64) } },
  permissions,
  askForAccessibility: () => allow({ accessibility: true }),
  askForScreenRecording: async () => allow({ screenRecording: true }),
  onLock: never,
  onUnlock: never,
  onSuspend: never,
  onResume: never,
  idleState: () => 'active',
}

const build = resolve(import.meta.dirname, '../..', process.env.QUILLMAR_BUILD_DIR || 'dist')
const resourcesFolder = join(build, 'resources')
const linux = createLinuxPlatform({ version: '0.1.0', isPackaged: false, resourcesFolder })
const platform = { ...linux, screenControl, opener: { openAddress: async (address: string) => open(address) } }
const open = (address: string) => (address.startsWith('http') ? linux.opener.openAddress(address) : undefined)
chooseSecretStoreBackend(platform.app, process.platform, process.env)
const setup = await setUpApplication(platform, process.env)
await startApplication(platform, setup!, {
  pageFolder: join(build, 'ui'),
  cacheWorker: new URL('../../src/cache-worker/main.ts', import.meta.url),
  runtime: findShippedRuntime(readFileSync(join(build, 'runtime.json'), 'utf8'), resourcesFolder, process.env),
})
