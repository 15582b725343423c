import { type KeyboardEvent, useLayoutEffect, useRef, useState } from 'react'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Input } from '#ui/base/kit/input.tsx'
import { ScrollArea } from '#ui/base/kit/scroll-area.tsx'
import { Spinner } from '#ui/base/kit/spinner.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { ModelMakerLogo } from '../maker-logo.tsx'
import { findModels, type ModelRow } from '../rows.ts'

export interface ModelListProps {
  rows: readonly ModelRow[]
  selectedKey: string | null
  /** That the agent is being switched to. */
  pendingKey: string | null
  disabled: boolean
  onPick: (row: ModelRow) => void
}

const rowSelector = 'button[data-model]:enabled'

/** The models of one source. Typing anywhere in the list searches it. */
export function ModelList({ rows, selectedKey, pendingKey, disabled, onPick }: ModelListProps) {
  const [search, setSearch] = useState('')
  const list = useRef<HTMLDivElement>(null)
  const field = useRef<HTMLInputElement>(null)
  const found = search.trim() ? findModels(rows, search) : rows
  const buttons = () => [...(list.current?.querySelectorAll<HTMLElement>(rowSelector) ?? [])]

  // Without a search its field is hidden, and Enter there would choose a model that nobody looks at.
  const isSearching = search !== ''
  useLayoutEffect(() => {
    if (isSearching) return
    list.current?.querySelector('[aria-pressed="true"]')?.scrollIntoView({ block: 'center' })
    const pressed = list.current?.querySelector<HTMLElement>(`${rowSelector}[aria-pressed="true"]`)
    const first = pressed ?? list.current?.querySelector<HTMLElement>(rowSelector) ?? list.current
    first?.focus({ preventScroll: true })
  }, [isSearching])

  function onListKey(event: KeyboardEvent) {
    const { key, ctrlKey, altKey, metaKey, nativeEvent } = event
    if (key === 'ArrowDown' || key === 'ArrowUp') {
      const all = buttons()
      const next = all.indexOf(document.activeElement as HTMLElement) + (key === 'ArrowDown' ? 1 : -1)
      event.preventDefault()
      all[Math.min(Math.max(next, 0), all.length - 1)]?.focus()
    } else if (key.length === 1 && key !== ' ' && !ctrlKey && !altKey && !metaKey && !nativeEvent.isComposing) {
      event.preventDefault()
      setSearch(search + key)
      field.current?.focus()
    }
  }

  function onFieldKey(event: KeyboardEvent) {
    if (event.nativeEvent.isComposing) return
    if (event.key === 'Enter') {
      event.preventDefault()
      const first = found.find((row) => !row.disabled)
      if (first && !disabled) onPick(first)
    } else if (event.key === 'ArrowDown') {
      event.preventDefault()
      buttons()[0]?.focus()
    } else if (event.key === 'Escape' && search) {
      event.preventDefault()
      event.stopPropagation()
      setSearch('')
    }
  }

  return (
    <>
      <Input
        ref={field}
        variant="bare"
        aria-label="Search models"
        value={search}
        onValueChange={setSearch}
        onKeyDown={onFieldKey}
        tabIndex={search ? undefined : -1}
        className={mergeClassNames('mx-3.5 mt-1.5 h-control-sm flex-none', !search && 'sr-only')}
      />
      <ScrollArea fade="both" className="min-h-0 flex-1">
        <div
          ref={list}
          role="group"
          aria-label="Models"
          tabIndex={-1}
          onKeyDown={onListKey}
          className="flex flex-col gap-0.5 p-1.5 outline-none"
        >
          {found.map((row) => (
            <ModelButton
              key={row.key}
              row={row}
              isSelected={row.key === selectedKey}
              isPending={row.key === pendingKey}
              disabled={disabled || row.disabled}
              onPick={() => onPick(row)}
            />
          ))}
          {found.length === 0 && (
            <Text as="p" role="status" tone="muted" align="center" className="py-6">
              {search.trim() ? `No models match “${search.trim()}”` : 'No models available.'}
            </Text>
          )}
        </div>
      </ScrollArea>
    </>
  )
}

interface ModelButtonProps {
  row: ModelRow
  isSelected: boolean
  isPending: boolean
  disabled: boolean
  onPick: () => void
}

function ModelButton({ row, isSelected, isPending, disabled, onPick }: ModelButtonProps) {
  return (
    <button
      type="button"
      data-model={row.key}
      aria-pressed={isSelected}
      disabled={disabled}
      onClick={onPick}
      className={mergeClassNames(
        'flex min-h-control-md w-full shrink-0 cursor-pointer items-center gap-2.5 rounded-md px-2 text-start hovered:bg-fg/5 focus-visible:-outline-offset-2 disabled:cursor-not-allowed disabled:opacity-50',
        isSelected && 'bg-selected hovered:bg-selected',
      )}
    >
      <ModelMakerLogo maker={row.maker} size={16} />
      <Text truncate title={row.label} weight={isSelected ? 'medium' : 'regular'} className="flex-1">
        {row.label}
      </Text>
      {isPending && <Spinner size="sm" />}
      {!isPending && row.included && (
        <Text size="sm" tone="muted">
          Included
        </Text>
      )}
      {!isPending && row.tier !== undefined && <Cost tier={row.tier} />}
    </button>
  )
}

function Cost({ tier }: { tier: number }) {
  const shown = Math.min(Math.max(Math.round(tier), 1), 4)
  return (
    <Text role="img" aria-label={`Cost ${shown} of 4`} size="sm" tone="muted">
      {'$'.repeat(shown)}
    </Text>
  )
}
