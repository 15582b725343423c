import { useRef, useState } from 'react'
import { errorText } from '#shared/api-error.ts'
import { onFirstClick } from '#ui/base/common/first-click.ts'
import { IconButton } from '#ui/base/kit/button.tsx'
import { Combobox, ComboboxInput, ComboboxItem, ComboboxList } from '#ui/base/kit/combobox.tsx'
import { useMountEffect } from '#ui/base/kit/core/use-mount-effect.ts'
import { Icon, type IconSource } from '#ui/base/kit/icon.tsx'
import { Folder, FolderCode, X } from '#ui/base/kit/icons/registry.ts'
import { FailureText, Text } from '#ui/base/kit/text.tsx'
import type { ApiClient } from '#ui/state/api/api-client.ts'
import type { ComputeDevice } from '#ui/state/api/compute-records.ts'
import { homeShortPath, joinPath, lastSegment, matchesTyped, splitTypedPath, withSeparator } from '../places/paths.ts'
import { runFolderListing } from './folder-listing.ts'

type Listing =
  | { readonly state: 'loading' }
  | { readonly state: 'ready'; readonly folders: readonly string[] }
  | { readonly state: 'failed'; readonly error: string }

interface Suggestion {
  readonly value: string
  readonly label: string
  readonly detail?: string
  readonly icon: IconSource
  readonly projectId?: string
}

interface SuggestionGroup {
  readonly title: string
  readonly items: readonly Suggestion[]
}

const limits = { selected: 20, projects: 5, folders: 50 }
const typingPauseMs = 200

function suggest(device: ComputeDevice, typed: string, listing: Listing | undefined): SuggestionGroup[] {
  const matches = (path: string) => matchesTyped(path, typed)
  const known = (path: string) => ({ label: lastSegment(path), detail: homeShortPath(path) })
  const selected = device.selected_folders.filter(matches).slice(0, limits.selected)
  const projects = device.projects.filter(({ path }) => matches(path)).slice(0, limits.projects)
  const place = splitTypedPath(typed)
  const prefix = place?.prefix.toLowerCase() ?? ''
  const listed = place && listing?.state === 'ready' ? listing.folders : []
  const folders = listed
    .filter((name) => name.toLowerCase().startsWith(prefix) && (prefix.startsWith('.') || !name.startsWith('.')))
    .slice(0, limits.folders)
  return [
    {
      title: 'Selected folders',
      items: selected.map((path) => ({ value: withSeparator(path), ...known(path), icon: Folder })),
    },
    {
      title: 'Projects',
      items: projects.map(({ path, project_id: projectId }) => ({
        value: path,
        ...known(path),
        icon: FolderCode,
        projectId,
      })),
    },
    {
      title: 'Folders',
      items: folders.map((name) => ({ value: joinPath(place!.folder, name), label: name, icon: Folder })),
    },
  ].filter(({ items }) => items.length > 0)
}

export interface FolderPathPickerProps {
  api: ApiClient['conversations']
  organizationId: string
  device: ComputeDevice
  id: string
  value: string
  disabled: boolean
  onValueChange: (value: string) => void
  onProjectRemoved: (projectId: string) => void
}

/** A field for a path on a person's computer, with what is known and found there. Its host keys it by computer. */
export function FolderPathPicker({
  api,
  organizationId,
  device,
  id,
  value,
  disabled,
  onValueChange,
  onProjectRemoved,
}: FolderPathPickerProps) {
  const [listings, setListings] = useState<Readonly<Record<string, Listing>>>({})
  const [canBrowse, setCanBrowse] = useState(device.can_browse_folders)
  const [removalError, setRemovalError] = useState<string | null>(null)
  const stay = useRef<AbortController | null>(null)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const field = useRef<HTMLInputElement>(null)
  const deviceId = device.device_id

  useMountEffect(() => {
    stay.current = new AbortController()
    // The field had the focus before this, and could not ask yet.
    void browse(value)
    return () => {
      stay.current?.abort()
      clearTimeout(timer.current)
    }
  })

  async function browse(typed: string): Promise<void> {
    const folder = splitTypedPath(typed)?.folder
    const signal = stay.current?.signal
    if (!folder || !canBrowse || !signal) return
    const known = listings[folder]
    if (known && known.state !== 'failed') return
    const keep = (listing: Listing) => setListings((before) => ({ ...before, [folder]: listing }))
    keep({ state: 'loading' })
    try {
      const answer = await runFolderListing(api, { organizationId, deviceId, path: folder }, signal)
      if (signal.aborted) return
      if (answer.ok) return keep({ state: 'ready', folders: answer.folders })
      if (!answer.isUnable) return keep({ state: 'failed', error: answer.error })
      setCanBrowse(false)
      setListings({})
    } catch (error) {
      if (!signal.aborted) keep({ state: 'failed', error: errorText(error, 'Could not list folders.') })
    }
  }

  async function removeProject(projectId: string): Promise<void> {
    setRemovalError(null)
    try {
      await api.forgetDeviceProject({ organizationId, deviceId, projectId })
      onProjectRemoved(projectId)
      field.current?.focus()
    } catch (error) {
      setRemovalError(errorText(error, 'Could not remove the project.'))
    }
  }

  const listing = listings[splitTypedPath(value)?.folder ?? '']
  const groups = suggest(device, value, listing)
  return (
    <Combobox
      inline
      open
      items={groups}
      filter={null}
      autoHighlight={false}
      disabled={disabled}
      inputValue={value}
      onInputValueChange={(typed, { reason }) => {
        // Leaving the list would empty the field.
        if (reason !== 'input-change') return
        onValueChange(typed)
        clearTimeout(timer.current)
        timer.current = setTimeout(() => void browse(typed), typingPauseMs)
      }}
      onValueChange={(item) => {
        if (!item) return
        clearTimeout(timer.current)
        onValueChange(item.value)
        void browse(item.value)
      }}
      itemToStringLabel={(item: Suggestion) => item.value}
      value={null}
    >
      <ComboboxInput
        ref={field}
        id={id}
        autoFocus
        placeholder="~/project"
        spellCheck={false}
        autoCapitalize="off"
        autoCorrect="off"
        autoComplete="off"
        onFocus={() => void browse(value)}
        className="w-full"
      />
      <ComboboxList className="mt-2 max-h-64 p-0">
        {groups.map(({ title, items }) => (
          <div key={title} role="group" aria-label={title}>
            <div aria-hidden className="px-2 pt-1 pb-0.5 text-ui-sm text-fg-subtle">
              {title}
            </div>
            {items.map((item) => (
              <div key={item.value} className="flex items-center gap-1">
                <ComboboxItem value={item} className="min-h-7 min-w-0 flex-1 gap-2 py-1 text-ui-compact">
                  <Icon icon={item.icon} size="sm" tone="muted" />
                  <span className="max-w-3/4 shrink-0 truncate">{item.label}</span>
                  <span className="min-w-0 truncate text-ui-sm text-fg-subtle">{item.detail}</span>
                </ComboboxItem>
                {item.projectId && device.owned && (
                  <IconButton
                    icon={X}
                    size="compact"
                    label={`Remove ${item.label} from projects`}
                    data-one-by-one
                    // Of a double click, the second one would find the project gone.
                    onClick={(event) => onFirstClick(() => removeProject(item.projectId!))(event)}
                  />
                )}
              </div>
            ))}
          </div>
        ))}
      </ComboboxList>
      {removalError !== null ? (
        <FailureText className="pt-1">{removalError}</FailureText>
      ) : (
        <Text as="p" role="status" size="sm" tone="muted" className="pt-1 empty:hidden">
          {listing?.state === 'loading' && 'Looking for folders…'}
          {listing?.state === 'failed' && listing.error}
        </Text>
      )}
    </Combobox>
  )
}
