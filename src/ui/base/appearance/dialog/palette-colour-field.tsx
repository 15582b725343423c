import { type KeyboardEvent, useRef, useState } from 'react'
import { FieldError, Label } from '../../kit/field.tsx'
import { Input } from '../../kit/input.tsx'
import { normalizeHexColor } from '../colour.ts'
import type { PaletteField } from '../presets.ts'

const labels = {
  accent: 'Accent',
  background: 'Background',
  foreground: 'Text',
  sidebar: 'Sidebar',
} as const satisfies Record<PaletteField, string>

const swatch =
  '[&::-webkit-color-swatch]:rounded-sm [&::-webkit-color-swatch]:border-line [&::-webkit-color-swatch-wrapper]:p-0'

interface PaletteColourFieldProps {
  field: PaletteField
  value: string
  /** Tells whether the text was taken as a colour. */
  onChange(text: string): boolean
}

export function PaletteColourField({ field, value, onChange }: PaletteColourFieldProps) {
  const [draft, setDraft] = useState<{ startedFrom: string; text: string } | null>(null)
  // A draft belongs to the value it started from: another theme's colour replaces it for good.
  if (draft && draft.startedFrom !== value) setDraft(null)
  const typed = draft?.startedFrom === value ? draft.text : null
  const isInvalid = typed !== null && normalizeHexColor(typed) === null
  const [picked, pick] = useOncePerFrame(onChange)
  const label = labels[field]
  const id = `theme-${field}`
  const hintId = `${id}-hint`

  function take() {
    if (onChange(typed ?? value)) setDraft(null)
  }

  function pressKey(event: KeyboardEvent) {
    if (event.key === 'Enter') take()
    if (event.key !== 'Escape' || typed === null) return
    // The first press takes back what was typed, and the next one closes the dialog.
    event.stopPropagation()
    setDraft(null)
  }

  return (
    <div className="flex min-w-0 flex-col gap-1.5">
      <Label htmlFor={id}>{label}</Label>
      <div className="flex gap-2">
        <Input
          type="color"
          variant="soft"
          className={swatch}
          aria-label={`Choose ${label.toLowerCase()} colour`}
          value={picked ?? value}
          onValueChange={(color) => {
            pick(color)
            setDraft(null)
          }}
        />
        <Input
          id={id}
          variant="soft"
          className="font-mono"
          maxLength={7}
          spellCheck={false}
          autoComplete="off"
          invalid={isInvalid}
          aria-describedby={isInvalid ? hintId : undefined}
          value={typed ?? value}
          onValueChange={(text) => setDraft({ startedFrom: value, text })}
          onBlur={take}
          onKeyDown={pressKey}
        />
      </div>
      {isInvalid && <FieldError id={hintId}>Use a hex colour, such as #7aa2f7.</FieldError>}
    </div>
  )
}

/** A colour that is dragged changes faster than the page can follow. Gives the one that is on its way, too. */
function useOncePerFrame(onChange: (color: string) => void) {
  const [waiting, setWaiting] = useState<string | null>(null)
  const latest = useRef<string | null>(null)
  function pick(color: string) {
    const isAwaited = latest.current !== null
    latest.current = color
    setWaiting(color)
    if (isAwaited) return
    requestAnimationFrame(() => {
      if (latest.current !== null) onChange(latest.current)
      latest.current = null
      setWaiting(null)
    })
  }
  return [waiting, pick] as const
}
