import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { startPrivateBus } from '#platform/linux/testing/private-bus.ts'
import { buildHouse, call } from './support/house.ts'

const password = 'secret'

test('the first sign-in makes a keyring, and a locked one is asked for while the window is open', async () => {
  const house = await buildHouse()
  const desktop = await house.openDesktop()
  const answerPrompt = async (...keys: readonly string[]) => {
    await desktop.act('search', '--sync', '--onlyvisible', '--class', 'gcr-prompter')
    // Longer than other services of the desktop are waited for.
    await pause(3500)
    for (const key of keys) await desktop.act(key === password ? 'type' : 'key', key)
  }
  for (const isFirst of [true, false]) {
    const bus = await startPrivateBus(join(house.dataFolder, 'keyring'), desktop.env.DISPLAY)
    const application = await house.start({ desktop, env: { DBUS_SESSION_BUS_ADDRESS: bus.address } })
    if (isFirst) {
      expect(await call(application, 'status')).toMatchObject({ state: 'signed_out' })
      const signedIn = call(application, 'signIn')
      await answerPrompt(password, 'Tab', password, 'Return')
      await signedIn
    } else {
      await application.page.getByText('Opening your saved sign-in…').waitFor()
      await answerPrompt(password, 'Return')
    }
    expect(await call(application, 'status'), application.output()).toMatchObject({ state: 'signed_in' })
    await application.quit()
    await bus.stop()
  }
}, 120_000)
