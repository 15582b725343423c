import { useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { isBlank } from '#shared/checks.ts'
import { useAction } from '#ui/base/common/use-action.ts'
import { Button, IconButton } from '#ui/base/kit/button.tsx'
import { EmptyState } from '#ui/base/kit/empty-state.tsx'
import { Icon } from '#ui/base/kit/icon.tsx'
import { Folder, FolderPlus, Plus, X } from '#ui/base/kit/icons/registry.ts'
import { Input } from '#ui/base/kit/input.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { Device, ProjectVisibility } from '#ui/state/api/device-records.ts'
import type { DeviceRegistry } from '#ui/state/cache/types.ts'
import {
  applied,
  changesNothing,
  folderNameOf,
  projectFolderPlaceholders,
  type ProjectsChange,
  withFolders,
  withMode,
  withoutFolder,
} from './projects.ts'
import { currentDevice, orSay, readRegistry } from './registry.ts'
import { Alert, DeviceListGroup, DeviceListRow, DeviceSection, DeviceSwitch, Footnote } from './section-parts.tsx'

export interface ProjectsSectionProps {
  device: Device
  saved: ProjectVisibility
  registry: DeviceRegistry
  /** The system's own folder chooser; null when the person cancels. */
  browse?: (() => Promise<readonly string[] | null>) | undefined
}

const saveFailure = 'Could not save projects. Your changes have been kept.'

/** Which folders of a computer are offered as projects. */
export function ProjectsSection({ device, saved, registry, browse }: ProjectsSectionProps) {
  const { pending, error, run } = useAction()
  /** Stay on screen after a failure. */
  const [unsaved, setUnsaved] = useState<readonly ProjectsChange[]>([])
  const [isAdding, setIsAdding] = useState(false)
  const [path, setPath] = useState('')
  const addButton = useRef<HTMLButtonElement>(null)
  const shown = applied(unsaved, saved)
  const isListed = isAdding || (shown.mode === 'selected' && shown.folders.length > 0)

  const current = () => currentDevice(registry, device.id)?.project_visibility ?? saved

  async function send(changes: readonly ProjectsChange[]): Promise<void> {
    setUnsaved(changes)
    try {
      const { version, ...known } = current()
      await registry.projectVisibility(device.id, { ...applied(changes, known), version })
    } catch (failure) {
      // Only the answer may be lost. Otherwise the next try builds on what is saved by now.
      await readRegistry(registry).catch(() => undefined)
      if (!changesNothing(changes, current())) throw failure
    }
    setUnsaved([])
  }

  const save = (...changes: readonly ProjectsChange[]) => run(() => send([...unsaved, ...changes]), saveFailure)

  /** The button stands elsewhere when the first folder is there, so the focus waits for what is saved, too. */
  function closeForm(change?: ProjectsChange): void {
    flushSync(() => {
      setIsAdding(false)
      setPath('')
      if (change && !changesNothing([change], shown)) void save(change)
    })
    addButton.current?.focus()
  }

  function add(): void {
    if (!browse) return setIsAdding(true)
    void run(async (signal) => {
      const paths = await browse()
      if (!paths || signal.aborted) return
      const change = withFolders(paths)
      // Somebody else may have changed them while the person chose.
      if (!changesNothing([change], applied(unsaved, current()))) await send([...unsaved, change])
    }, saveFailure)
  }

  function submitPath(): void {
    if (isBlank(path) || pending) return
    closeForm(withFolders([path.trim()]))
  }

  const discard = () =>
    run(async () => {
      await orSay('Could not reload projects. Your changes have been kept.', () => readRegistry(registry))
      setUnsaved([])
      setIsAdding(false)
      setPath('')
    })

  const button = (
    <Button
      ref={addButton}
      variant="outline"
      size="compact"
      trailingIcon={Plus}
      disabled={pending}
      focusableWhenDisabled
      onClick={add}
    >
      {shown.mode === 'all' ? 'Choose projects' : 'Add folder'}
    </Button>
  )

  return (
    <DeviceSection
      title="Projects"
      description="Folders offered in project lists and new threads on this computer."
      action={isListed && !isAdding && button}
    >
      {isListed ? (
        <DeviceListGroup label="Projects">
          {shown.mode === 'selected' &&
            shown.folders.map((folder, index) => (
              // The same folder may be there twice.
              <DeviceListRow key={`${index}:${folder}`}>
                <Icon icon={Folder} tone="muted" />
                <div className="min-w-0 flex-1">
                  <Text as="p" weight="medium" truncate>
                    {folderNameOf(folder)}
                  </Text>
                  <Text as="p" size="sm" tone="muted" mono truncate title={folder}>
                    {folder}
                  </Text>
                </div>
                <IconButton
                  icon={X}
                  label={`Remove ${folder}`}
                  size="compact"
                  disabled={pending}
                  focusableWhenDisabled
                  onClick={() => void save(withoutFolder(folder))}
                />
              </DeviceListRow>
            ))}
          {isAdding && (
            <DeviceListRow>
              <Icon icon={FolderPlus} tone="muted" />
              <form
                className="flex min-w-0 flex-1 items-center gap-2"
                onSubmit={(event) => {
                  event.preventDefault()
                  submitPath()
                }}
                onKeyDown={(event) => {
                  if (event.key !== 'Escape') return
                  event.stopPropagation()
                  closeForm()
                }}
              >
                <Input
                  size="sm"
                  autoFocus
                  aria-label="Folder path"
                  placeholder={projectFolderPlaceholders[device.platform ?? '']}
                  autoComplete="off"
                  spellCheck={false}
                  readOnly={pending}
                  value={path}
                  onChange={(event) => setPath(event.currentTarget.value)}
                />
                <Button type="submit" variant="outline" size="compact" disabled={pending || isBlank(path)}>
                  Add
                </Button>
                <Button variant="ghost" size="compact" onClick={() => closeForm()}>
                  Cancel
                </Button>
              </form>
            </DeviceListRow>
          )}
        </DeviceListGroup>
      ) : (
        <EmptyState
          size="sm"
          bordered
          className="my-2"
          {...(shown.mode === 'all'
            ? {
                icon: Folder,
                title: 'All folders are available',
                description: 'Choose projects to offer only the folders you pick.',
              }
            : {
                icon: FolderPlus,
                title: 'No projects yet',
                description: 'Add a folder to make its projects available.',
              })}
          actions={button}
        />
      )}
      <div className={isListed ? 'border-t border-line-soft' : undefined}>
        <DeviceSwitch
          label="Show all folders"
          description="Offer every folder, including new projects you create."
          checked={shown.mode === 'all'}
          disabled={pending}
          onChange={(isAll) => void save(withMode(isAll ? 'all' : 'selected'))}
        />
      </div>
      <Footnote>Projects set where work starts. Existing threads and commands keep your OS account’s access.</Footnote>
      {error && <Alert>{error}</Alert>}
      {unsaved.length > 0 && !pending && (
        <div className="flex gap-2 pt-1">
          <Button variant="primary" size="compact" onClick={() => void save()}>
            Try again
          </Button>
          <Button variant="ghost" size="compact" onClick={() => void discard()}>
            Discard changes
          </Button>
        </div>
      )}
    </DeviceSection>
  )
}
