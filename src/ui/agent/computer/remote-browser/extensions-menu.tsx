import { type RefObject, useEffect, useRef, useState, useSyncExternalStore } from 'react'
import { Button, IconButton } from '#ui/base/kit/button.tsx'
import { Icon } from '#ui/base/kit/icon.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { Input } from '#ui/base/kit/input.tsx'
import { Popover, PopoverPopup, PopoverTitle, PopoverTrigger } from '#ui/base/kit/popover.tsx'
import { FailureText, Text } from '#ui/base/kit/text.tsx'
import type { BrowserExtension, RemoteBrowserClient } from './client/snapshot.ts'
import { maxPinnedExtensions, pinnedExtensions, prunePins, togglePin } from './extension-pins.ts'
import { extensionStoreUrl } from './extension-store.ts'

export interface ExtensionPins {
  readonly ids: readonly string[]
  set(change: (ids: readonly string[]) => readonly string[]): void
}

export interface RemoteExtensionsMenuProps {
  client: RemoteBrowserClient
  container: RefObject<HTMLElement | null>
  pins: ExtensionPins
  /** Shows the browser with its own toolbar; absent while there is no page. */
  onOpenDesktop?: (() => void) | undefined
}

/** The extensions of the remote browser: pinned ones in the toolbar, all of them behind a button. */
export function RemoteExtensionsMenu({ client, container, pins, onOpenDesktop }: RemoteExtensionsMenuProps) {
  const snapshot = useSyncExternalStore(client.subscribe, client.getSnapshot)
  const { extensions, extensionsBusy: isBusy, extensionActionsAvailable: canAct, extensionsError: error } = snapshot
  const [isOpen, setIsOpen] = useState(false)
  const [isForm, setIsForm] = useState(false)
  /** Raised by everything that makes an earlier run old news. */
  const runs = useRef(0)
  const isReady = snapshot.status === 'ready'
  const canRun = isReady && !isBusy && canAct && snapshot.pageReady
  const pinned = canAct ? pinnedExtensions(pins.ids, extensions) : []

  async function refresh() {
    const isRead = await client.refreshExtensions()
    const { extensionCatalog, extensions: read } = client.getSnapshot()
    if (isRead && extensionCatalog === 'all') pins.set((ids) => prunePins(ids, read))
  }

  const mustRead = isReady && pins.ids.length > 0 && snapshot.extensionCatalog === null && !isBusy
  useEffect(() => {
    if (mustRead) void client.refreshExtensions()
  }, [client, mustRead])

  function open(next: boolean) {
    runs.current++
    setIsOpen(next)
    setIsForm(false)
    if (next) void refresh()
  }

  async function run({ id }: BrowserExtension) {
    const number = ++runs.current
    const { activeId } = client.getSnapshot()
    setIsOpen(false)
    const hasRun = await client.runExtension(id)
    if (!hasRun && runs.current === number && client.getSnapshot().activeId === activeId) setIsOpen(true)
  }

  async function manage() {
    if (await client.manageExtensions()) setIsOpen(false)
  }

  function visitStore() {
    setIsOpen(false)
    void client.newTab(extensionStoreUrl)
  }

  return (
    <>
      {pinned.map((extension) => (
        <IconButton
          key={extension.id}
          icon={<ExtensionInitial name={extension.name} />}
          label={`Run ${extension.name}`}
          title={extension.name}
          size="compact"
          disabled={!canRun || !extension.enabled}
          onClick={() => void run(extension)}
        />
      ))}
      <Popover open={isOpen} onOpenChange={open}>
        <PopoverTrigger
          render={<IconButton icon={iconRegistry.Puzzle} label="Extensions" size="compact" disabled={!isReady} />}
        />
        <PopoverPopup
          align="end"
          size="lg"
          container={container}
          className="max-h-(--available-height) overflow-y-auto"
        >
          <div className="flex min-h-7 items-center gap-1">
            {isForm && (
              <IconButton
                icon={iconRegistry.ArrowLeft}
                label="Back to extensions"
                size="compact"
                onClick={() => setIsForm(false)}
              />
            )}
            <PopoverTitle className="flex-1">
              {isForm
                ? 'Load unpacked extension'
                : `Extensions${extensions.length > 0 ? ` (${extensions.length})` : ''}`}
            </PopoverTitle>
            {!isForm && (
              <IconButton
                icon={iconRegistry.RotateCw}
                label="Refresh extensions"
                size="compact"
                disabled={!isReady || isBusy}
                onClick={() => void refresh()}
              />
            )}
          </div>
          <FailureText>{error}</FailureText>
          {isForm ? (
            <FolderForm client={client} canLoad={isReady && !isBusy} onLoaded={() => setIsForm(false)} />
          ) : (
            <>
              <ul className="-mx-1.5 flex flex-col">
                {extensions.map((extension) => (
                  <li key={extension.id} className="flex items-center gap-1">
                    <Button
                      variant="plain"
                      size="compact-md"
                      aria-label={`Run ${extension.name}`}
                      title={extension.name}
                      disabled={!canRun || !extension.enabled}
                      className="min-w-0 flex-1 justify-start px-1.5 font-normal"
                      onClick={() => void run(extension)}
                    >
                      <ExtensionInitial name={extension.name} />
                      <span className="truncate">{extension.name}</span>
                      {!extension.enabled && <span className="ms-auto text-ui-sm text-fg-muted">Disabled</span>}
                    </Button>
                    {canAct && (
                      <PinToggle
                        extension={extension}
                        isPinned={pins.ids.includes(extension.id)}
                        hasRoom={pinned.length < maxPinnedExtensions}
                        onToggle={() => pins.set((ids) => togglePin(ids, extensions, extension.id))}
                      />
                    )}
                  </li>
                ))}
              </ul>
              {extensions.length === 0 && !error && (
                <Text as="p" role="status" tone="muted" size="sm" className="py-1">
                  {isBusy
                    ? 'Loading extensions…'
                    : snapshot.extensionCatalog === 'unpacked'
                      ? 'No unpacked extensions installed.'
                      : 'No extensions installed.'}
                </Text>
              )}
              <div className="-mx-1.5 -mb-1.5 flex flex-col border-t border-line-soft pt-1.5 *:justify-start *:px-1.5 *:font-normal">
                <Button variant="plain" size="compact-md" disabled={!isReady || isBusy} onClick={() => void manage()}>
                  Manage extensions
                </Button>
                <Button variant="plain" size="compact-md" disabled={!isReady || isBusy} onClick={visitStore}>
                  Visit Chrome Web Store
                </Button>
                {canAct ? (
                  <Button variant="plain" size="compact-md" onClick={() => setIsForm(true)}>
                    Load unpacked extension…
                  </Button>
                ) : (
                  onOpenDesktop && (
                    <Button variant="plain" size="compact-md" onClick={onOpenDesktop}>
                      Open Chrome toolbar
                    </Button>
                  )
                )}
              </div>
            </>
          )}
        </PopoverPopup>
      </Popover>
    </>
  )
}

interface PinToggleProps {
  extension: BrowserExtension
  isPinned: boolean
  hasRoom: boolean
  onToggle: () => void
}

const PinToggle = ({ extension, isPinned, hasRoom, onToggle }: PinToggleProps) => (
  <IconButton
    icon={isPinned ? iconRegistry.PinOff : iconRegistry.Pin}
    label={`Pin ${extension.name} to toolbar`}
    title={isPinned ? 'Unpin from toolbar' : 'Pin to toolbar'}
    size="compact"
    pressed={isPinned}
    disabled={!isPinned && !hasRoom}
    onClick={onToggle}
  />
)

function ExtensionInitial({ name }: { name: string }) {
  const [initial] = name.trim()
  if (!initial) return <Icon icon={iconRegistry.Puzzle} size="sm" />
  return (
    <span
      aria-hidden
      className="grid size-4 shrink-0 place-items-center rounded-ui-xs bg-selected text-ui-xs font-semibold"
    >
      {initial.toUpperCase()}
    </span>
  )
}

function FolderForm({
  client,
  canLoad,
  onLoaded,
}: {
  client: RemoteBrowserClient
  canLoad: boolean
  onLoaded: () => void
}) {
  const [folder, setFolder] = useState('')
  const load = async () => {
    if (await client.loadExtension(folder)) onLoaded()
  }
  return (
    <form
      className="flex flex-col gap-2"
      onSubmit={(event) => {
        event.preventDefault()
        void load()
      }}
    >
      <label htmlFor="remote-extension-folder" className="text-ui-sm text-fg-muted">
        Load from a remote folder
      </label>
      <Input
        id="remote-extension-folder"
        placeholder="/absolute/path/to/extension"
        autoFocus
        value={folder}
        disabled={!canLoad}
        onChange={(event) => setFolder(event.target.value)}
      />
      <Button type="submit" variant="primary" disabled={!canLoad || folder === ''}>
        Load unpacked extension
      </Button>
    </form>
  )
}
