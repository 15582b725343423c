import type { App } from '#platform/contract.ts'
import type { ChannelIdentity } from '#shared/channel-identity.ts'
import { readBackgroundDigest } from '#machine/device/background-consent.ts'
import type { DeviceProfile } from '#machine/device/profile.ts'
import { agrees, type Ask } from '../../ask.ts'
import type { ProtectedStorage } from '../../setup/protected-storage.ts'
import type { DeviceConnectionManager } from '../connection/manager.ts'
import { type BackgroundStartupController, createBackgroundStartupController } from './controller.ts'
import { resolveDeviceStartup } from './startup.ts'

const quitNotes = {
  enabled:
    'Background startup remains enabled. Allowed work can continue after chat closes. Requests that need approval may expire while Quillmar is closed; reopen it to approve new requests. Stop device work from the menu bar or system tray, or turn off background startup in Devices.',
  unreadable:
    'Background status could not be read. A device service may remain active after quitting. Open Devices to check it, or stop device work from the menu bar or system tray.',
}

export interface DeviceBackground extends BackgroundStartupController {
  /** False when the person would rather stay, since work goes on without the window. */
  confirmQuit(): Promise<boolean>
}

export function openBackgroundStartup(options: {
  readonly app: App
  readonly identity: ChannelIdentity
  readonly profile: DeviceProfile
  readonly protection: ProtectedStorage
  readonly connection: DeviceConnectionManager
  prepareEnable(): Promise<void>
  readonly ask: Ask
  changed(): void
}): DeviceBackground {
  const { app, identity, profile, protection, connection, ask } = options
  const controller = createBackgroundStartupController({
    profile,
    protection,
    owned: connection.owned,
    prepareEnable: options.prepareEnable,
    installation: () => resolveDeviceStartup(app, identity, profile),
    running: connection.backgroundRunning,
    changed: options.changed,
    async track(isEnabled, owner) {
      if (JSON.stringify(connection.owned()) !== JSON.stringify(owner)) {
        throw new Error('The computer owner changed before recording the setting')
      }
      const access = connection.localAccess(owner.binding.deviceId)
      if (!access) throw new Error('The computer connection is no longer active')
      await access.track(isEnabled ? 'background_enabled' : 'background_disabled')
    },
    confirm: (signal) =>
      agrees(
        ask,
        {
          title: 'Keep this computer connected?',
          message: 'Start Quillmar’s device service when you sign in to this computer?',
          note: 'Your agents can keep using the projects and capabilities you allow after you close Quillmar. This does not grant new access. Stop device work from the menu bar or system tray, or disable this setting at any time.',
          agree: 'Enable background connection',
        },
        signal,
      ),
  })
  return {
    ...controller,
    async confirmQuit() {
      const note = await readBackgroundDigest(profile).then(
        (digest) => (digest === null ? null : quitNotes.enabled),
        () => quitNotes.unreadable,
      )
      if (note === null) return true
      return agrees(ask, {
        title: 'Quit Quillmar?',
        message: 'Quit Quillmar and close approval prompts?',
        note,
        agree: 'Quit Quillmar',
      })
    },
  }
}
