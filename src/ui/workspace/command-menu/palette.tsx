import { Autocomplete } from '@base-ui/react/autocomplete'
import { useMemo, useState } from 'react'
import { ComboboxEmpty, ComboboxInput, ComboboxItem, ComboboxList } from '#ui/base/kit/combobox.tsx'
import { Dialog, DialogClose, DialogContent } from '#ui/base/kit/dialog.tsx'
import { Icon } from '#ui/base/kit/icon.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { VisuallyHidden } from '#ui/base/kit/text.tsx'
import { WrittenText } from '#ui/base/kit/written-text.tsx'
import type { CommandGroup, CommandItem } from './commands.ts'
import { Keycaps } from './keycaps.tsx'
import { filterCommandGroups, firstItems } from './matching.ts'

export interface CommandPaletteProps {
  open: boolean
  onOpenChange: (open: boolean) => void
  groups: readonly CommandGroup[]
  onRun: (id: string) => void
  label?: string
  placeholder?: string
  emptyText?: string
}

export function CommandPalette({
  open,
  onOpenChange,
  groups,
  onRun,
  label = 'Command menu',
  placeholder = 'Search…',
  emptyText = 'No results',
}: CommandPaletteProps) {
  // Opened again while it still fades out, the list would keep what was typed into it.
  const [opening, setOpening] = useState({ open, count: 0 })
  if (opening.open !== open) setOpening({ open, count: opening.count + Number(open) })

  function choose(id: string) {
    onOpenChange(false)
    // The dialog gives the focus back first; what runs may take it.
    requestAnimationFrame(() => onRun(id))
  }
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent
        aria-label={label}
        showClose={false}
        size="md"
        className="mt-[calc(12dvh-2rem)] max-h-[min(30rem,76dvh)] max-w-xl self-start bg-raised duration-150 motion-safe:data-starting-style:scale-98"
      >
        <CommandList
          key={opening.count}
          groups={groups}
          label={label}
          placeholder={placeholder}
          emptyText={emptyText}
          onChoose={choose}
        />
        <DialogClose className="sr-only">Close</DialogClose>
      </DialogContent>
    </Dialog>
  )
}

export interface CommandListProps {
  groups: readonly CommandGroup[]
  label: string
  placeholder: string
  emptyText: string
  onChoose: (id: string) => void
}

const helpId = 'command-menu-help'

/** Hundreds of agents are drawn as the person gets to them. */
const pageOfItems = 40
const itemsAhead = 5
const pixelsAhead = 400

/** A search field with everything that fits below it. */
export function CommandList({ groups, label, placeholder, emptyText, onChoose }: CommandListProps) {
  const [query, setQuery] = useState('')
  const [drawn, setDrawn] = useState(pageOfItems)
  const found = useMemo(() => filterCommandGroups(groups, query), [groups, query])
  const shown = useMemo(() => firstItems(found, drawn), [found, drawn])
  const drawMore = () => setDrawn((count) => count + pageOfItems)
  return (
    <Autocomplete.Root
      inline
      open
      items={shown}
      filter={null}
      autoHighlight="always"
      keepHighlight
      itemToStringValue={(item: CommandItem) => item.label}
      value={query}
      onValueChange={(text, { reason }) => {
        if (reason !== 'input-change') return
        setQuery(text)
        setDrawn(pageOfItems)
      }}
      onItemHighlighted={(_, { index }) => index > drawn - itemsAhead && drawMore()}
    >
      <div className="flex h-12 shrink-0 items-center gap-2.5 border-b border-line-soft px-4">
        <Icon icon={iconRegistry.Search} tone="muted" />
        <ComboboxInput
          frame="bare"
          aria-label={label}
          aria-describedby={helpId}
          placeholder={placeholder}
          className="h-full text-ui-subheading"
        />
        <VisuallyHidden id={helpId}>Use the arrow keys to choose, Enter to run and Escape to close.</VisuallyHidden>
      </div>
      <ComboboxEmpty className="px-4 py-6 text-center">{emptyText}</ComboboxEmpty>
      <ComboboxList
        className="max-h-none flex-1 scroll-py-2 p-2"
        onScroll={({ currentTarget: list }) => {
          if (list.scrollHeight - list.scrollTop - list.clientHeight < pixelsAhead) drawMore()
        }}
      >
        {(group: CommandGroup) => (
          <Autocomplete.Group key={group.id} items={group.items} className="not-first:mt-2">
            <Autocomplete.GroupLabel className="px-2 py-1 text-ui-sm text-fg-subtle select-none">
              {group.label}
            </Autocomplete.GroupLabel>
            <Autocomplete.Collection>
              {(item: CommandItem) => <CommandRow key={item.id} item={item} onChoose={onChoose} />}
            </Autocomplete.Collection>
          </Autocomplete.Group>
        )}
      </ComboboxList>
    </Autocomplete.Root>
  )
}

function CommandRow({ item, onChoose }: { item: CommandItem; onChoose: (id: string) => void }) {
  const { id, label, icon, leading, detail, shortcut, sensitive } = item
  return (
    <ComboboxItem
      value={item}
      data-sensitive={sensitive || undefined}
      onClick={() => onChoose(id)}
      className="min-h-control-lg rounded-lg"
    >
      <span className="grid size-5 shrink-0 place-items-center text-fg-muted">
        {leading ?? (icon && <Icon icon={icon} />)}
      </span>
      <WrittenText className="flex-1">{label}</WrittenText>
      {detail && <span className="max-w-[45%] truncate text-ui-sm text-fg-subtle">{detail}</span>}
      {shortcut && <Keycaps keys={shortcut} />}
    </ComboboxItem>
  )
}
