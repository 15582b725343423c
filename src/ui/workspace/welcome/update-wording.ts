import type { UpdateStatus } from '#bridge/records.ts'
import { buildSettings } from '#shared/build-settings.ts'

/** What came of the person's last press. */
export interface UpdateOutcome {
  readonly text: string
  readonly isFailure: boolean
}

const failure = (text: string): UpdateOutcome => ({ text, isFailure: true })

export const updateOutcomes = {
  draftNotSaved: failure('Could not save your draft. Try restarting again.'),
  notInstalled: failure('Could not update Quillmar. Try again.'),
  installerOpened: {
    text: 'Installer opened in your browser. Run setup to install Quillmar.',
    isFailure: false,
  },
  installerNotOpened: failure(
    `Could not open the installer. Try downloading it from ${new URL(buildSettings.webOrigin).host}.`,
  ),
} satisfies Record<string, UpdateOutcome>

export interface UpdateWording {
  readonly label: string
  readonly title: string
  readonly detail?: string | undefined
  /** The label alone does not tell what is wrong. */
  readonly showsDetail: boolean
}

export function describeUpdate(status: UpdateStatus, outcome: UpdateOutcome | null): UpdateWording {
  const isReady = status.state === 'ready'
  const showsDetail = !isReady || outcome !== null
  const detail = outcome?.text ?? status.message ?? (isReady ? 'Update ready. Restart to install.' : undefined)
  return {
    label: isReady && !outcome?.isFailure ? 'Restart to update' : 'Try again',
    title: detail ?? `Version ${status.availableVersion} is available`,
    detail,
    showsDetail,
  }
}
