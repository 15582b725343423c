import { filledText, flag, listOf, or, orEmpty, orFalse, orNull, recordOf, text } from '#shared/readers.ts'

export interface SandboxRepository {
  readonly id: string
  /** May begin with its owner. */
  readonly name: string
  /** Set up for sandboxes. */
  readonly ready: boolean
  readonly harnesses?: readonly string[]
}

export interface DeviceProject {
  readonly project_id: string
  readonly path: string
}

/** A person's computer that threads can run on. */
export interface ComputeDevice {
  readonly device_id: string
  readonly name: string
  readonly can_browse_folders: boolean
  /** The person may forget its projects. */
  readonly owned: boolean
  readonly selected_folders: readonly string[]
  readonly projects: readonly DeviceProject[]
}

/** Where an agent's new threads can run. */
export interface ComputeChoices {
  readonly can_create: boolean
  /** Needed for everything that runs on a person's computer. */
  readonly requester_membership_id: string | null
  readonly sandbox_harnesses: readonly string[]
  readonly sandbox_repositories: readonly SandboxRepository[]
  readonly empty_folder_harnesses: readonly string[]
  readonly devices: readonly ComputeDevice[]
  readonly next_cursor: string | null
}

const texts = orEmpty(filledText)

const computeDevice = recordOf<ComputeDevice>(
  {
    device_id: filledText,
    name: or(text, ''),
    can_browse_folders: orFalse,
    owned: orFalse,
    selected_folders: texts,
    projects: orEmpty(recordOf<DeviceProject>({ project_id: filledText, path: filledText }, {})),
  },
  {},
)

export const computeChoices = recordOf<ComputeChoices>(
  {
    can_create: orFalse,
    requester_membership_id: orNull(filledText),
    sandbox_harnesses: texts,
    sandbox_repositories: orEmpty(
      recordOf<SandboxRepository>(
        { id: filledText, name: filledText, ready: or(flag, true) },
        { harnesses: listOf(filledText) },
      ),
    ),
    empty_folder_harnesses: texts,
    devices: orEmpty(computeDevice),
    next_cursor: orNull(filledText),
  },
  {},
)

export interface FolderListing {
  readonly id: string
  readonly state: string
  /** The folder that was listed in the end. */
  readonly path?: string
  readonly folders?: readonly string[]
  readonly code?: string
  readonly error?: string
}

export const folderListing = recordOf<FolderListing>(
  { id: filledText, state: text },
  { path: filledText, folders: listOf(filledText), code: text, error: filledText },
)
