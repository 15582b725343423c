import { useRef } from 'react'
import { isAnyText } from '#shared/checks.ts'
import { Icon } from '#ui/base/kit/icon.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import type { FormOption, FormValue } from '#shared/records/form-field.ts'
import { formatCount } from '../../../cards/format/numbers.ts'
import { CardChoiceGroup, CardChoiceRow, CardSegmented } from '../../../cards/kit/choices.tsx'
import { CardInput, CardSelect } from '../../../cards/kit/fields.tsx'
import { CardInferenceChip, CardInitials } from '../../../cards/kit/marks.tsx'
import type { EditorProps } from './editor-props.ts'
import { optionsOf, pickedOption } from './form-model.ts'

const detailOf = ({ disabled_reason, consequence, description }: FormOption) =>
  disabled_reason ?? consequence ?? description

/** A picked person has a name beside the id. */
function pickedValue({ field }: EditorProps, option: FormOption): FormValue {
  return field.type === 'person' ? { person: option.label, id: option.value } : option.value
}

/** One of a few options, in the way that suits their number and length. */
export function SingleChoiceEditor(props: EditorProps & { look: 'cards' | 'segmented' | 'menu' }) {
  const { field, state, isEnabled, labelId, look, change, isInvalid } = props
  const options = optionsOf(field, state.value)
  const picked = state.other ? null : pickedOption(state.value)
  const pick = (value: string | undefined) => {
    const option = options.find((one) => one.value === value)
    if (option) change({ value: pickedValue(props, option), other: '' })
  }
  const group = { 'aria-labelledby': labelId, disabled: !isEnabled }
  if (look === 'menu')
    return (
      <CardSelect
        {...group}
        invalid={isInvalid}
        placeholder="Choose…"
        value={picked}
        onValueChange={pick}
        options={options.map((option) => ({
          ...option,
          description: detailOf(option),
          disabled: option.disabled_reason !== undefined,
        }))}
      />
    )
  if (look === 'segmented')
    return (
      <CardSegmented
        {...group}
        value={picked}
        onValueChange={pick}
        options={options.map(({ value, label, recommended, disabled_reason }) => ({
          value,
          label,
          ...(recommended && { description: 'orlet suggests' }),
          disabled: disabled_reason !== undefined,
        }))}
      />
    )
  return (
    <CardChoiceGroup {...group} value={picked === null ? [] : [picked]} onValueChange={([value]) => pick(value)}>
      {options.map((option) => (
        <OptionRow key={option.value} option={option} />
      ))}
    </CardChoiceGroup>
  )
}

function OptionRow({ option, multiple, isPersonal }: { option: FormOption; multiple?: boolean; isPersonal?: boolean }) {
  return (
    <CardChoiceRow
      multiple={multiple ?? false}
      value={option.value}
      label={
        isPersonal ? (
          <span className="form-person">
            <CardInitials name={option.label} /> {option.label}
          </span>
        ) : (
          option.label
        )
      }
      description={detailOf(option)}
      badge={option.recommended && <CardInferenceChip>orlet suggests</CardInferenceChip>}
      disabled={option.disabled_reason !== undefined}
    />
  )
}

/** Several options, or one of many, with a search where the list is long. */
export function OptionListEditor(props: EditorProps & { hasSearch: boolean }) {
  const { field, state, isEnabled, labelId, change, hasSearch } = props
  const place = useRef<HTMLDivElement>(null)
  const isMultiple = field.type === 'multichoice'
  const offered = optionsOf(field, state.value)
  const picked = isMultiple
    ? Array.isArray(state.value)
      ? state.value
      : []
    : state.other || pickedOption(state.value) === null
      ? []
      : [pickedOption(state.value)!]
  // What was added by hand stands among the options.
  const added = isMultiple ? picked.filter((value) => !offered.some((option) => option.value === value)) : []
  const options = [...offered, ...added.map((value): FormOption => ({ value, label: value }))]
  const query = hasSearch ? state.typed.trim().toLowerCase() : ''
  const visible = options.filter(({ value, label }) => picked.includes(value) || label.toLowerCase().includes(query))
  const canName = field.type === 'person' && query && !options.some(({ label }) => label.toLowerCase() === query)
  const isShort = !hasSearch && options.every((option) => isAnyText(option.label, 26) && !detailOf(option))

  const pick = (values: string[]) => {
    if (isMultiple)
      return change({ value: options.map(({ value }) => value).filter((value) => values.includes(value)) })
    const option = options.find(({ value }) => value === values[0])
    if (option) change({ value: pickedValue(props, option), other: '' })
    else if (values[0] === newName) {
      change({ value: { person: state.typed.trim() }, other: '', typed: '' })
      // The row that had the focus has become one of the options.
      setTimeout(() => place.current?.querySelector<HTMLElement>('[role=radio][aria-checked=true]')?.focus())
    }
  }
  return (
    <div ref={place} className="form-options">
      {hasSearch && (
        <label className="form-search">
          <Icon icon={iconRegistry.Search} tone="muted" />
          <CardInput
            type="search"
            aria-label={`Search ${field.label}`}
            placeholder={
              field.options_source
                ? `Search ${formatCount(field.options_source.total)} through ${field.options_source.tool}`
                : `Search ${options.length} options`
            }
            value={state.typed}
            disabled={!isEnabled}
            onChange={({ target }) => change({ typed: target.value })}
          />
        </label>
      )}
      <CardChoiceGroup
        multiple={isMultiple}
        value={picked}
        onValueChange={pick}
        disabled={!isEnabled}
        aria-labelledby={labelId}
        className={isShort ? 'form-columns' : hasSearch ? 'form-found' : undefined}
      >
        {visible.map((option) => (
          <OptionRow key={option.value} option={option} multiple={isMultiple} isPersonal={field.type === 'person'} />
        ))}
        {canName && (
          <CardChoiceRow value={newName} label={state.typed.trim()} description="orlet looks them up before writing" />
        )}
      </CardChoiceGroup>
      {hasSearch && (
        <p className="form-help">
          {field.options_source ? (
            <>
              {field.options?.length ?? 0} of {formatCount(field.options_source.total)} sent with the card; typing
              searches the rest through <span className="card-mono">{field.options_source.tool}</span>.
            </>
          ) : (
            `${visible.length} of ${options.length} options.`
          )}
        </p>
      )}
    </div>
  )
}

/** Stands for the name that is being typed, which is no value of an option. */
const newName = '\0new'

/** An answer beside the options, and a way back to none. */
export function OptionExtras({ field, state, isEnabled, change }: EditorProps) {
  const isMultiple = field.type === 'multichoice'
  const isOptional = !field.required && (field.type === 'choice' || field.type === 'person')
  const isFilled = state.other !== '' || state.value !== null
  const isOwnAnswer = (value: FormValue) =>
    typeof value === 'string' && !field.options?.some((option) => option.value === value)
  const write = (other: string) => {
    if (isMultiple) return change({ other })
    change({ other, ...(other === '' && isOwnAnswer(state.value) && { value: null }) })
  }
  return (
    <>
      {field.allow_other && (
        <CardInput
          aria-label={`${field.label}: ${isMultiple ? 'add another' : 'something else'}`}
          placeholder={isMultiple ? 'Add another' : 'Something else'}
          maxLength={200}
          value={state.other}
          disabled={!isEnabled}
          onChange={({ target }) => write(target.value)}
        />
      )}
      {isOptional && isFilled && isEnabled && (
        <button
          type="button"
          className="form-clear"
          aria-label={`Clear ${field.label}`}
          onClick={() => change({ value: null, other: '' })}
        >
          Clear
        </button>
      )}
    </>
  )
}
