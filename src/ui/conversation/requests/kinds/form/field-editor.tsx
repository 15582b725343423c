import { type KeyboardEvent, type ReactNode, useState } from 'react'
import { isAnyText } from '#shared/checks.ts'
import { type FormField, formFieldMaxLength } from '#shared/records/form-field.ts'
import { Icon } from '#ui/base/kit/icon.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { AgentMarkdown } from '../../../markdown/agent-markdown.tsx'
import { formatUnitValue } from '../../../cards/format/numbers.ts'
import { CardInput, CardSwitch, CardTextarea } from '../../../cards/kit/fields.tsx'
import { fromWallTime, toWallTime } from './form-dates.ts'
import { formFieldPresentation, isPerson, unitOf } from './form-model.ts'
import type { EditorProps } from './editor-props.ts'
import { OptionExtras, OptionListEditor, SingleChoiceEditor } from './option-editors.tsx'

export function FormFieldEditor(props: EditorProps): ReactNode {
  const editor = formFieldPresentation(props.field)
  switch (editor) {
    case 'text':
    case 'area':
      return <TextEditor {...props} isLong={editor === 'area'} />
    case 'markdown':
      return <MarkdownEditor {...props} />
    case 'number':
      return <NumberEditor {...props} />
    case 'date':
    case 'datetime':
      return <DateEditor {...props} hasTime={editor === 'datetime'} />
    case 'switch':
      return <SwitchEditor {...props} />
    case 'chips':
      return <LabelsEditor {...props} />
    case 'checklist':
    case 'search':
      return (
        <>
          <OptionListEditor {...props} hasSearch={editor === 'search'} />
          <OptionExtras {...props} />
        </>
      )
    default:
      return (
        <>
          <SingleChoiceEditor {...props} look={editor} />
          <OptionExtras {...props} />
        </>
      )
  }
}

const control = ({ id, isEnabled, isInvalid, describedBy }: EditorProps) => ({
  id,
  disabled: !isEnabled,
  invalid: isInvalid,
  'aria-describedby': describedBy,
})

function TextEditor(props: EditorProps & { isLong: boolean }) {
  const { field, state, change, isLong } = props
  const { value } = state
  const text = isPerson(value) ? value.person : typeof value === 'string' ? value : ''
  const write = (typed: string) => {
    if (field.type !== 'person') return change({ value: typed })
    // Blanks between two names have to be typed one by one.
    change({ value: typed.trim() ? { person: typed.trimStart() } : null })
  }
  const shared = {
    ...control(props),
    value: text,
    dir: 'auto',
    onChange: ({ target }: { target: { value: string } }) => write(target.value),
  }
  return (
    <>
      {isLong ? <CardTextarea {...shared} /> : <CardInput {...shared} />}
      <CharacterCounter field={field} text={text} />
    </>
  )
}

/** Speaks up when a text comes near its limit. */
function CharacterCounter({ field, text }: { field: FormField; text: string }) {
  const limit = field.type === 'person' ? null : formFieldMaxLength(field)
  const count = Array.from(text).length
  if (limit === null || count <= limit * 0.8) return null
  return (
    <span className={count > limit ? 'form-help card-bad' : 'form-help'}>
      {count} of {limit} characters
    </span>
  )
}

function MarkdownEditor(props: EditorProps) {
  const [wantsPreview, setWantsPreview] = useState(false)
  const { value } = props.state
  const isPreview = wantsPreview && !props.isInvalid
  return (
    <>
      <p className="form-markdown-bar">
        <span>Markdown</span>
        <button
          type="button"
          aria-pressed={isPreview}
          className="form-clear"
          onClick={() => setWantsPreview(!isPreview)}
        >
          {isPreview ? 'Edit' : 'Preview'}
        </button>
      </p>
      {isPreview ? (
        <AgentMarkdown text={typeof value === 'string' ? value : ''} allowRemoteImages={false} className="form-well" />
      ) : (
        <TextEditor {...props} isLong />
      )}
    </>
  )
}

function NumberEditor(props: EditorProps) {
  const { field, state, change } = props
  const unit = unitOf(field)
  return (
    <span className="form-inline">
      <CardInput
        {...control(props)}
        type="number"
        step="any"
        min={field.min}
        max={field.max}
        value={state.typed}
        className="form-short"
        // The wheel is for scrolling, not for changing what will be written.
        onWheel={({ currentTarget }) => currentTarget.blur()}
        onChange={({ target }) => {
          const typed = target.value
          const number = Number(typed)
          change({
            typed,
            value: typed.trim() === '' || !Number.isFinite(number) ? null : number,
            isUnfinished: target.validity.badInput || !Number.isFinite(number),
          })
        }}
      />
      {unit && typeof state.value === 'number' && (
        <span className="card-muted">= {formatUnitValue(state.value, unit)}</span>
      )}
    </span>
  )
}

function DateEditor(props: EditorProps & { hasTime: boolean }) {
  const { state, change, hasTime } = props
  const text = typeof state.value === 'string' ? state.value : ''
  return (
    <CardInput
      {...control(props)}
      type={hasTime ? 'datetime-local' : 'date'}
      value={hasTime ? toWallTime(text) : text}
      // Else a year takes six digits, and with them the hour that is typed behind it.
      max={hasTime ? '9999-12-31T23:59' : '9999-12-31'}
      className={hasTime ? 'form-medium' : 'form-short'}
      onChange={({ target }) =>
        change({
          value: hasTime ? fromWallTime(target.value, state.isMoment) : target.value || null,
          isUnfinished: target.validity.badInput,
        })
      }
    />
  )
}

function SwitchEditor({ state, change, isEnabled, labelId }: EditorProps) {
  const { value } = state
  return (
    <span className="form-inline">
      <CardSwitch
        aria-labelledby={labelId}
        checked={value === true}
        disabled={!isEnabled}
        onCheckedChange={(checked) => change({ value: checked })}
      />
      <span className="card-muted">{value === null ? 'Not set' : value ? 'Yes' : 'No'}</span>
    </span>
  )
}

const mostLabels = 20

function LabelsEditor({ field, state, change, isEnabled, id }: EditorProps) {
  const labels = Array.isArray(state.value) ? state.value : []
  const add = () => {
    const label = state.typed.trim()
    const isNew = label !== '' && isAnyText(label, 60) && !labels.includes(label) && labels.length < mostLabels
    change({ typed: '', ...(isNew && { value: [...labels, label] }) })
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
    event.preventDefault()
    add()
  }
  return (
    <span className="card-input form-chips">
      {labels.map((label) => (
        <span key={label} className="card-pill card-pill-plain">
          {label}
          {isEnabled && (
            <button
              type="button"
              aria-label={`Remove ${label}`}
              data-one-by-one
              onClick={() => change({ value: labels.filter((other) => other !== label) })}
            >
              <Icon icon={iconRegistry.X} size="xs" />
            </button>
          )}
        </span>
      ))}
      {isEnabled && (
        <input
          id={id}
          aria-label={`Add to ${field.label}`}
          placeholder="Add, then Enter"
          value={state.typed}
          onChange={({ target }) => change({ typed: target.value })}
          onKeyDown={onKeyDown}
          // What stands there is meant to be sent.
          onBlur={() => state.typed && add()}
        />
      )}
    </span>
  )
}
