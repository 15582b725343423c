import { hasOnlyMembers, isObject, isText } from '#shared/checks.ts'
import { parseJson } from '#shared/readers.ts'
import type { TextStorage } from '../lasting-storage.ts'

/** A release or an end that was sent. Its outcome must be known before anything else is done with the thread. */
export interface SavedRelease {
  readonly key: string
  readonly operationId: string | null
  /** Without it, a release. */
  readonly action?: 'threads.release' | 'threads.end'
}

export interface SavedReleaseStore {
  read(): SavedRelease | null
  /** Refused while another request is saved. */
  save(release: SavedRelease): void
  clear(key: string): void
}

export const releaseActionOf = ({ action = 'threads.release' }: SavedRelease) => action

const longestText = 4096
const operationId = /^device_control_operation_[A-Za-z0-9_-]{1,160}$/

function isSavedRelease(value: unknown): value is SavedRelease {
  return (
    isObject(value) &&
    hasOnlyMembers(value, ['key', 'operationId', 'action']) &&
    isText(value.key, 512) &&
    (value.operationId === null || (typeof value.operationId === 'string' && operationId.test(value.operationId))) &&
    (value.action === undefined || value.action === 'threads.release' || value.action === 'threads.end')
  )
}

/** `owner` names the person and the thread. */
export function createSavedReleaseStore(storage: TextStorage, owner: string): SavedReleaseStore {
  const name = JSON.stringify(['quillmar-local-thread-release-v1', owner])

  function read(): SavedRelease | null {
    const text = storage.getItem(name)
    if (text === null) return null
    if (text.length > longestText) throw new Error('The saved release could not be restored.')
    const release = parseJson(text)
    if (!isSavedRelease(release))
      throw new Error('The saved release could not be restored. Keep it for recovery before trying again.')
    return release
  }

  return {
    read,
    save(release) {
      const stored = read()
      const isSame =
        !stored ||
        (stored.key === release.key &&
          releaseActionOf(stored) === releaseActionOf(release) &&
          (stored.operationId === null || stored.operationId === release.operationId))
      if (!isSavedRelease(release) || !isSame)
        throw new Error('Check the saved release before starting another request.')
      try {
        storage.setItem(name, JSON.stringify(release))
      } catch (cause) {
        throw new Error('The request could not be saved, so it was not sent. Reopen Quillmar and try again.', { cause })
      }
    },
    clear(key) {
      const stored = read()
      if (stored && stored.key !== key)
        throw new Error('The saved release changed. Check it before starting another request.')
      storage.removeItem(name)
    },
  }
}
