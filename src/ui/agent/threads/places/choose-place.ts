import { mainConversation } from '#shared/keys.ts'
import type { ComputeChoices, ComputeDevice, SandboxRepository } from '#ui/state/api/compute-records.ts'
import type { ThreadExecution } from '#ui/state/conversation/types.ts'
import { computerName } from './execution-words.ts'
import { lastSegment, withoutTrailingSeparators } from './paths.ts'

/** Where a new thread will run. */
export type NewThreadPlace =
  /** A copy of its own in the cloud; without a repository, an empty folder. */
  | { readonly kind: 'sandbox'; readonly repository: SandboxRepository | null }
  /** The agent's computer, with its other threads. */
  | { readonly kind: 'shared' }
  /** The folder of the thread that it is started from. */
  | { readonly kind: 'same' }
  | { readonly kind: 'computer'; readonly device: ComputeDevice; readonly folder: string }

/** The conversation that a new thread is started from. */
export interface ThreadOrigin {
  readonly conversationId: string
  readonly execution?: ThreadExecution | null | undefined
}

/** What the service is asked for. */
export interface NewThreadRequest {
  readonly message: string
  readonly parent_conversation_id?: string
  readonly inherit_context?: false
  readonly requester_membership_id?: string
  readonly execution?: Readonly<Record<string, string>>
}

export interface SandboxOffer {
  readonly repositories: readonly SandboxRepository[]
  /** For an empty folder; none when there is no such place. */
  readonly emptyFolderHarnesses: readonly string[]
}

/** What a new sandbox can hold; null when none can be made. */
export function sandboxOffer(choices: ComputeChoices | null): SandboxOffer | null {
  if (!choices?.can_create || choices.sandbox_harnesses.length === 0) return null
  const { sandbox_repositories: repositories, empty_folder_harnesses: emptyFolderHarnesses } = choices
  return repositories.length + emptyFolderHarnesses.length > 0 ? { repositories, emptyFolderHarnesses } : null
}

export function deviceLabel(name: string): string {
  return computerName(name.replace(/\.local$/i, ''))
}

/** The folder that the origin works in, when that is on a person's computer. */
function sameFolder(origin: ThreadOrigin | null) {
  const { kind, device_id: deviceId, device_name: name, path } = origin?.execution ?? {}
  return kind === 'device_folder' && deviceId && path ? { deviceId, path, name: name ?? '' } : null
}

export function sameFolderLabel(origin: ThreadOrigin | null): string | null {
  const same = sameFolder(origin)
  return same && `${deviceLabel(same.name)} · ${lastSegment(same.path)}`
}

function offered(place: NewThreadPlace | null, offer: SandboxOffer | null): NewThreadPlace | null {
  if (place?.kind !== 'sandbox') return place
  const { repository } = place
  if (!repository) return offer && offer.emptyFolderHarnesses.length > 0 ? place : null
  const current = offer?.repositories.find(({ id }) => id === repository.id)
  return current ? { kind: 'sandbox', repository: current } : null
}

/** The chosen place as far as it is still offered, else the one that suits best. Null while nothing is known. */
export function shownPlace(
  chosen: NewThreadPlace | null,
  choices: ComputeChoices | null,
  origin: ThreadOrigin | null,
): NewThreadPlace | null {
  const offer = sandboxOffer(choices)
  const place = offered(chosen, offer)
  if (place) return place
  if (offer) return { kind: 'sandbox', repository: offer.repositories[0] ?? null }
  if (sameFolder(origin)) return { kind: 'same' }
  return choices ? { kind: 'shared' } : null
}

export function harnessesOf(place: NewThreadPlace | null, choices: ComputeChoices | null): readonly string[] {
  if (place?.kind !== 'sandbox') return []
  return place.repository?.harnesses ?? sandboxOffer(choices)?.emptyFolderHarnesses ?? []
}

export function placeLabel(place: NewThreadPlace, origin: ThreadOrigin | null): string {
  switch (place.kind) {
    case 'sandbox':
      return place.repository ? lastSegment(place.repository.name) : 'Empty folder'
    case 'shared':
      return 'Agent’s computer'
    case 'same':
      return sameFolderLabel(origin) ?? 'Same folder'
    case 'computer':
      return `${deviceLabel(place.device.name)} · ${lastSegment(place.folder)}`
  }
}

/** Whatever runs on a person's computer needs somebody who answers for it. */
export const needsMembership = ({ kind }: NewThreadPlace): boolean => kind === 'same' || kind === 'computer'

interface NewThread {
  readonly message: string
  readonly place: NewThreadPlace | null
  readonly harness: string | undefined
  readonly choices: ComputeChoices | null
  readonly origin: ThreadOrigin | null
}

function executionOf({ place, harness, origin }: NewThread): NewThreadRequest['execution'] {
  if (place?.kind === 'sandbox') {
    const { repository } = place
    return { kind: 'sandbox', ...(repository && { repository_id: repository.id }), ...(harness && { harness }) }
  }
  if (place?.kind === 'computer')
    return { kind: 'device_folder', device_id: place.device.device_id, path: place.folder }
  const same = place?.kind === 'same' ? sameFolder(origin) : null
  return same ? { kind: 'device_folder', device_id: same.deviceId, path: same.path } : undefined
}

/** Null while it may not be started. */
export function newThreadRequest(thread: NewThread): NewThreadRequest | null {
  const { place, choices, origin } = thread
  const message = thread.message.trim()
  if (message === '' || !place || !choices?.can_create) return null
  const membershipId = needsMembership(place) ? choices.requester_membership_id : null
  if (needsMembership(place) && !membershipId) return null
  const execution = executionOf(thread)
  return {
    message,
    ...(origin && { parent_conversation_id: origin.conversationId || mainConversation, inherit_context: false }),
    ...(membershipId && { requester_membership_id: membershipId }),
    ...(execution && { execution }),
  }
}

const mostFolders = 5

/** Folders of a person's computer that a thread may start in. */
export function deviceFolders({ selected_folders: selected, projects }: ComputeDevice): string[] {
  const paths = [...selected, ...projects.map(({ path }) => path)].map(withoutTrailingSeparators)
  return [...new Set(paths)].slice(0, mostFolders)
}

/** Further computers: a page replaces what it knows anew. */
export function addComputers(shown: ComputeChoices, next: ComputeChoices): ComputeChoices {
  const known = new Set(next.devices.map(({ device_id: id }) => id))
  return { ...next, devices: [...shown.devices.filter(({ device_id: id }) => !known.has(id)), ...next.devices] }
}

export const withoutProject = (choices: ComputeChoices, deviceId: string, projectId: string): ComputeChoices => ({
  ...choices,
  devices: choices.devices.map((device) =>
    device.device_id === deviceId
      ? { ...device, projects: device.projects.filter(({ project_id: id }) => id !== projectId) }
      : device,
  ),
})
