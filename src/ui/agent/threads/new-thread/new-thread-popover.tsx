import {
  type KeyboardEvent,
  type ReactElement,
  type ReactNode,
  useEffect,
  useId,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react'
import { isBlank } from '#shared/checks.ts'
import { codingToolName } from '#ui/base/common/coding-tools.ts'
import { startNextLine } from '#ui/base/common/next-line.ts'
import { Button, IconButton } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { Icon, type IconSource } from '#ui/base/kit/icon.tsx'
import { ArrowLeft, ChevronDown, Folder, FolderGit2, Laptop, Plus, Users } from '#ui/base/kit/icons/registry.ts'
import { Popover, PopoverPopup, PopoverTitle, PopoverTrigger } from '#ui/base/kit/popover.tsx'
import { ScrollArea } from '#ui/base/kit/scroll-area.tsx'
import { Select } from '#ui/base/kit/select.tsx'
import { Spinner } from '#ui/base/kit/spinner.tsx'
import { VisuallyHidden } from '#ui/base/kit/text.tsx'
import { Textarea } from '#ui/base/kit/textarea.tsx'
import { takesNoFiles } from '#ui/conversation/composer/send-rules.ts'
import type { ComputeDevice } from '#ui/state/api/compute-records.ts'
import { useWorkspace } from '#ui/state/workspace-context.ts'
import {
  deviceLabel,
  harnessesOf,
  newThreadRequest,
  type NewThreadPlace,
  placeLabel,
  shownPlace,
  type ThreadOrigin,
} from '../places/choose-place.ts'
import { typedFolder } from '../places/paths.ts'
import { FolderPathPicker } from './folder-path-picker.tsx'
import { PlacesList } from './places-list.tsx'
import { refuseFiles } from './refuse-files.ts'
import type { ThreadStarter } from './thread-starter.ts'
import { useHeightMotion } from './use-height-motion.ts'

export interface NewThreadPopoverProps {
  starter: ThreadStarter
  organizationId: string
  /** The conversation that the thread is started from; null where there is none. */
  origin: ThreadOrigin | null
  trigger?: ReactElement
  align?: 'start' | 'center' | 'end'
  open: boolean
  onOpenChange: (open: boolean) => void
  /** Offers a conversation with Codex on this computer instead. */
  onOpenLocalCodex?: (() => void) | undefined
  /** The thread was created while somebody still looked. */
  onCreated: (threadId: string) => void
}

/** What the person has chosen instead of what is offered first. */
interface Choice {
  readonly place: NewThreadPlace | null
  readonly harness: string | null
}

const noChoice: Choice = { place: null, harness: null }

type View = 'compose' | 'places' | { readonly device: ComputeDevice; readonly folder: string }

const longestMessage = 32_768

function iconOf(place: NewThreadPlace | null): IconSource {
  if (place?.kind === 'shared') return Users
  if (place?.kind !== 'sandbox') return Laptop
  return place.repository ? FolderGit2 : Folder
}

const defaultTrigger = (
  <Button variant="outline" size="compact" icon={Plus}>
    New thread
  </Button>
)

/** A button with a small form: what a new thread is about, and where it runs. */
export function NewThreadPopover({
  starter,
  trigger = defaultTrigger,
  align = 'end',
  open,
  onOpenChange,
  ...form
}: NewThreadPopoverProps) {
  // It outlives the form, as the text does.
  const [choice, setChoice] = useState(noChoice)
  const preload = () => {
    const { choices, isBusy } = starter.getSnapshot()
    if (!choices && !isBusy) void starter.loadChoices()
  }
  // A command may open it, or a press that came before this code.
  useEffect(() => {
    if (open) void starter.loadChoices()
  }, [open, starter])
  return (
    <Popover open={open} onOpenChange={onOpenChange}>
      <PopoverTrigger render={trigger} onPointerEnter={preload} onFocus={preload} />
      <PopoverPopup
        align={align}
        className="max-h-[min(34rem,var(--available-height))] w-104 max-w-(--available-width) gap-0 overflow-hidden rounded-popup-panel p-0"
      >
        <NewThreadForm
          starter={starter}
          choice={choice}
          onChoiceChange={setChoice}
          onClose={() => onOpenChange(false)}
          {...form}
        />
      </PopoverPopup>
    </Popover>
  )
}

type FormProps = Pick<
  NewThreadPopoverProps,
  'starter' | 'organizationId' | 'origin' | 'onCreated' | 'onOpenLocalCodex'
> & {
  choice: Choice
  onChoiceChange: (choice: Choice) => void
  onClose: () => void
}

function NewThreadForm({
  starter,
  organizationId,
  origin,
  choice,
  onChoiceChange,
  onOpenLocalCodex,
  onCreated,
  onClose,
}: FormProps) {
  const { api } = useWorkspace()
  const state = useSyncExternalStore(starter.subscribe, starter.getSnapshot)
  const { attempt, choices, isBusy, isLoading, error, text } = state
  const [view, setView] = useState<View>('compose')
  const [isFileRefused, setIsFileRefused] = useState(false)
  const message = useRef<HTMLTextAreaElement>(null)
  const { frame, keepHeight } = useHeightMotion(typeof view === 'string' ? view : 'folder')
  const show = (next: View) => {
    keepHeight()
    setView(next)
  }
  const folderId = useId()

  const place = shownPlace(choice.place, choices, origin)
  const harnesses = harnessesOf(place, choices)
  const harness = harnesses.find((each) => each === choice.harness) ?? harnesses[0]
  const request = attempt?.body ?? newThreadRequest({ message: text, place, harness, choices, origin })

  const start = async () => {
    if (!request || isBusy) return
    setIsFileRefused(false)
    const id = await starter.start(request)
    if (id === null) return
    onChoiceChange(noChoice)
    // Whoever has left the form meanwhile finds the thread in the list.
    if (!frame.current?.isConnected) return
    onClose()
    onCreated(id)
  }
  const retryChoices = () => {
    void starter.loadChoices()
    // The button goes with the error.
    message.current?.focus()
  }
  const choose = (next: NewThreadPlace) => {
    onChoiceChange({ ...choice, place: next })
    show('compose')
    message.current?.focus()
  }

  const content: ReactNode = attempt ? (
    <div className="p-4">
      <p className="text-pretty">
        {attempt.createdId === null
          ? 'Your new thread and its first message are saved. Retry to send them.'
          : 'Your last new thread was created.'}
      </p>
      <div className="mt-3 flex gap-2">
        <Button variant="primary" size="compact" busy={isBusy} onClick={() => void start()}>
          {attempt.createdId === null ? 'Retry' : 'Open it'}
        </Button>
        <Button variant="ghost" size="compact" disabled={isBusy} onClick={() => void starter.startOver()}>
          Start over
        </Button>
      </div>
    </div>
  ) : typeof view === 'object' ? (
    <form
      className="p-3 transition-opacity duration-150 motion-safe:starting:opacity-0"
      onSubmit={(event) => {
        event.preventDefault()
        if (!isBlank(view.folder)) choose({ kind: 'computer', device: view.device, folder: typedFolder(view.folder) })
      }}
    >
      <label htmlFor={folderId} className="mb-1.5 block text-ui-sm font-medium text-fg-muted">
        Folder
      </label>
      <FolderPathPicker
        key={view.device.device_id}
        api={api.conversations}
        organizationId={organizationId}
        device={choices?.devices.find(({ device_id: id }) => id === view.device.device_id) ?? view.device}
        id={folderId}
        value={view.folder}
        disabled={isBusy}
        onValueChange={(folder) => setView({ ...view, folder })}
        onProjectRemoved={(projectId) => starter.forgetProject(view.device.device_id, projectId)}
      />
      <Button type="submit" variant="primary" size="compact" disabled={isBlank(view.folder)} className="mt-3">
        Use this folder
      </Button>
    </form>
  ) : (
    <>
      <Textarea
        ref={message}
        variant="bare"
        autoFocus
        minRows={3}
        maxRows={10}
        maxLength={longestMessage}
        aria-label="First message"
        placeholder="What should this thread work on?"
        disabled={isBusy}
        value={text}
        onValueChange={starter.write}
        onKeyDown={(event: KeyboardEvent<HTMLElement>) => {
          if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
          event.preventDefault()
          if (event.repeat) return
          void start()
          startNextLine(event.currentTarget)
        }}
        className="px-4 pt-3.5"
      />
      <div className="flex items-center gap-1.5 px-3 pb-3 text-ui-compact">
        {harnesses.length > 1 && (
          <Select
            size="sm"
            aria-label={`Coding agent: ${codingToolName(harness) ?? harness}`}
            disabled={isBusy}
            value={harness}
            options={harnesses.map((value) => ({ value, label: codingToolName(value) ?? value }))}
            onValueChange={(next) => onChoiceChange({ ...choice, harness: next })}
          />
        )}
        <span aria-hidden className="text-fg-muted">
          {harnesses.length > 1 ? 'works on' : 'Works on'}
        </span>
        <Button
          variant="outline"
          size="compact"
          aria-label={`Works on ${place ? placeLabel(place, origin) : '…'}`}
          aria-expanded={view === 'places'}
          disabled={isBusy || (!choices && !isLoading)}
          trailingIcon={ChevronDown}
          onClick={() => show(view === 'places' ? 'compose' : 'places')}
          className="min-w-0 font-normal"
        >
          <Icon icon={iconOf(place)} size="sm" tone="muted" />
          <span className="truncate">{place ? placeLabel(place, origin) : isLoading ? 'Loading…' : '…'}</span>
        </Button>
        <span className="flex-1" />
        <Button variant="primary" size="compact" disabled={!request || isBusy} onClick={() => void start()}>
          {isBusy ? <Spinner size="sm" label="Starting" /> : 'Start'}
        </Button>
      </div>
      {view === 'places' && (
        <ScrollArea autoHide className="border-t border-line-soft" contentClassName="px-2 pt-1">
          <PlacesList
            state={state}
            origin={origin}
            shown={place}
            onChoose={choose}
            onTypeFolder={(device, folder) => show({ device, folder })}
            onLoadMore={(cursor) => void starter.loadChoices(cursor)}
          />
        </ScrollArea>
      )}
    </>
  )

  return (
    <div ref={frame} className="flex min-h-0 flex-col" {...refuseFiles(() => setIsFileRefused(true))}>
      {typeof view === 'object' && !attempt ? (
        <div className="flex items-center gap-1 px-2 pt-2">
          <IconButton icon={ArrowLeft} label="Back" size="compact" onClick={() => show('places')} />
          <PopoverTitle weight="medium" className="truncate">
            {deviceLabel(view.device.name)}
          </PopoverTitle>
        </div>
      ) : (
        <VisuallyHidden>
          <PopoverTitle>New thread</PopoverTitle>
        </VisuallyHidden>
      )}
      {onOpenLocalCodex && (
        <Button
          variant="quiet"
          size="compact"
          icon={Laptop}
          onClick={() => {
            onClose()
            onOpenLocalCodex()
          }}
          className="mx-2 mt-2 self-start"
        >
          Codex on this computer
        </Button>
      )}
      {error !== null && (
        <Callout
          tone="danger"
          description={error}
          action={
            !choices && (
              <Button variant="outline" size="compact" onClick={retryChoices}>
                Retry
              </Button>
            )
          }
          className="mx-3 mt-3 w-auto"
        />
      )}
      {isFileRefused && <Callout tone="danger" description={takesNoFiles} className="mx-3 mt-3 w-auto" />}
      {content}
    </div>
  )
}
