import { once } from 'node:events'
import { homedir } from 'node:os'
import { assertControlToken } from '#machine/device/control-protocol.ts'
import { protectNativeIdentities } from '#machine/device/identity.ts'
import { ensureProfileInventory } from '#machine/device/inventory.ts'
import { createDeviceProfile, type DeviceProfile } from '#machine/device/profile.ts'
import { isObject } from '#shared/checks.ts'
import { parseJson } from '#shared/readers.ts'
import { createControlMethods } from './control/methods.ts'
import { createControlServer } from './control/server.ts'
import { createDeviceService } from './service.ts'
import { prepareEndpoint, removeEndpoint, takeJournal } from './take-profile.ts'

const longestBootstrap = 64 * 1024

async function readBootstrap(): Promise<{ readonly profile: DeviceProfile; readonly token: string }> {
  let text = ''
  for await (const chunk of process.stdin.setEncoding('utf8') as AsyncIterable<string>) {
    text += chunk
    if (text.length > longestBootstrap) break
  }
  const given = parseJson(text)
  if (!isObject(given)) throw new Error('Start the device service through the application')
  const { token, ...place } = given
  assertControlToken(token)
  return { profile: createDeviceProfile(place as unknown as DeviceProfile), token }
}

/** One service serves a profile. It ends by itself when nobody wants it any more. */
export async function startDeviceService(): Promise<void> {
  const { profile, token } = await readBootstrap()
  // Where commands work that name no folder. It also keeps no other disk from being removed.
  process.chdir(homedir())
  await ensureProfileInventory(profile)
  const journal = await takeJournal(profile, token)
  if (!journal) return

  // On a full disk they stay as they are until the next start, and the computer stays connected.
  await protectNativeIdentities(profile, token).catch(console.error)
  await prepareEndpoint(profile)
  const service = await createDeviceService(profile, token, journal, {
    // Whoever comes now starts the next service, which waits for the journal.
    ending: () => void server.close(),
    async ended() {
      await removeEndpoint(profile)
      // Last, since whoever can open it takes this service for gone.
      journal.close()
      process.exit(0)
    },
  })
  const server = createControlServer(profile, token, createControlMethods(service))
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, service.end)
  server.listen(profile.endpoint)
  await once(server, 'listening')
  // Nothing after this line: the starter stops listening, and writing would end the process.
  process.stdout.on('error', () => undefined).write('{"event":"ready"}\n')
}
