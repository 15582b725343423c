import { type KeyboardEvent, memo, useEffect, useId, useMemo, useRef, useState } from 'react'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Keycaps } from '#ui/base/kit/keycaps.tsx'
import { WrittenText } from '#ui/base/kit/written-text.tsx'
import { Icon } from '#ui/base/kit/icon.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { Input } from '#ui/base/kit/input.tsx'
import { Text, VisuallyHidden } from '#ui/base/kit/text.tsx'
import type { CommandGroup, CommandItem } from './commands.ts'
import { filterCommandGroups, firstItems } from './matching.ts'

export interface CommandListProps {
  groups: readonly CommandGroup[]
  label: string
  placeholder: string
  emptyText: string
  /** What the search begins with. */
  initialQuery?: string | undefined
  onChoose: (id: string) => void
}

/** Hundreds of agents are drawn as the person gets to them. */
const pageOfItems = 40
const itemsAhead = 5
const pixelsAhead = 400

interface Mark {
  /** Not a place in the list: other items come and go while it is open. Null for the first item. */
  readonly itemId: string | null
  readonly byKey: boolean
}

const firstItem: Mark = { itemId: null, byKey: true }

/** A search field with everything that fits below it, one item of which is marked and runs with Enter. */
export function CommandList({ groups, label, placeholder, emptyText, initialQuery = '', onChoose }: CommandListProps) {
  const id = useId()
  const list = useRef<HTMLDivElement>(null)
  const [query, setQuery] = useState(initialQuery)
  const [drawn, setDrawn] = useState(pageOfItems)
  const [mark, setMark] = useState(firstItem)
  const found = useMemo(() => filterCommandGroups(groups, query), [groups, query])
  const items = useMemo(() => found.flatMap((group) => group.items), [found])
  const place = Math.max(
    0,
    items.findIndex((item) => item.id === mark.itemId),
  )
  const marked = items[place]
  if (marked && marked.id !== mark.itemId) setMark({ ...mark, itemId: marked.id })

  useEffect(() => {
    if (mark.byKey) list.current?.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: 'nearest' })
  }, [mark])

  function step(by: number) {
    const next = items.at((place + by) % items.length)
    if (next) setMark({ itemId: next.id, byKey: true })
  }

  function onKeyDown(event: KeyboardEvent) {
    if (event.nativeEvent.isComposing) return
    if (event.key === 'ArrowDown') step(1)
    else if (event.key === 'ArrowUp') step(-1)
    else if (event.key === 'Enter' && marked) onChoose(marked.id)
    else return
    event.preventDefault()
  }

  return (
    <>
      <div className="flex h-12 shrink-0 items-center gap-2.5 border-b border-line-soft px-4">
        <Icon icon={iconRegistry.Search} tone="muted" />
        <Input
          variant="bare"
          role="combobox"
          aria-label={label}
          aria-describedby={`${id}-help`}
          aria-expanded
          aria-autocomplete="list"
          aria-controls={`${id}-list`}
          aria-activedescendant={marked && optionId(id, marked)}
          autoComplete="off"
          spellCheck={false}
          placeholder={placeholder}
          value={query}
          onValueChange={(text) => {
            setQuery(text)
            setDrawn(pageOfItems)
            setMark(firstItem)
          }}
          onKeyDown={onKeyDown}
          className="h-full text-ui-subheading"
        />
        <VisuallyHidden id={`${id}-help`}>
          Use the arrow keys to choose, Enter to run and Escape to close.
        </VisuallyHidden>
      </div>
      <Text as="p" role="status" tone="muted" className="px-4 py-6 text-center text-ui-md empty:p-0">
        {items.length === 0 && emptyText}
      </Text>
      <div
        ref={list}
        id={`${id}-list`}
        role="listbox"
        aria-label={label}
        className="relative min-h-0 flex-1 scroll-py-2 overflow-y-auto overscroll-contain p-2 empty:hidden"
        // The field keeps the focus.
        onMouseDown={(event) => event.preventDefault()}
        onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
          if (scrollHeight - scrollTop - clientHeight < pixelsAhead) setDrawn((count) => count + pageOfItems)
        }}
      >
        {firstItems(found, Math.max(drawn, place + itemsAhead)).map((group) => (
          <div key={group.id} role="group" aria-labelledby={`${id}-${group.id}`} className="not-first:mt-2">
            <div id={`${id}-${group.id}`} className="px-2 py-1 text-ui-sm text-fg-subtle select-none">
              {group.label}
            </div>
            {group.items.map((item) => (
              <CommandRow
                key={item.id}
                id={optionId(id, item)}
                item={item}
                isMarked={item === marked}
                onMark={setMark}
                onChoose={onChoose}
              />
            ))}
          </div>
        ))}
      </div>
    </>
  )
}

/** Without spaces, which would part it into several ids. */
const optionId = (listId: string, item: CommandItem) => `${listId}-${encodeURIComponent(item.id)}`

interface CommandRowProps {
  id: string
  item: CommandItem
  isMarked: boolean
  onMark: (mark: Mark) => void
  onChoose: (id: string) => void
}

const CommandRow = memo(function CommandRow({ id, item, isMarked, onMark, onChoose }: CommandRowProps) {
  const { label, icon, leading, detail, shortcut, sensitive } = item
  return (
    <div
      id={id}
      role="option"
      aria-selected={isMarked}
      data-sensitive={sensitive || undefined}
      // A row that comes to lie under a resting mouse is not meant.
      onMouseMove={() => isMarked || onMark({ itemId: item.id, byKey: false })}
      onClick={() => onChoose(item.id)}
      className={mergeClassNames(
        'flex min-h-control-lg cursor-pointer items-center gap-2.5 rounded-lg px-2 py-1.5 text-ui-md select-none',
        isMarked && 'bg-fg/5',
      )}
    >
      <span className="grid size-5 shrink-0 place-items-center text-fg-muted">
        {leading ?? (icon && <Icon icon={icon} />)}
      </span>
      <WrittenText className="flex-1 text-start">{label}</WrittenText>
      {detail && <span className="max-w-[45%] truncate text-ui-sm text-fg-subtle">{detail}</span>}
      {shortcut && <Keycaps keys={shortcut} />}
    </div>
  )
})
