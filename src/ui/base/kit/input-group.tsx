import { createContext, use, type MouseEvent } from 'react'
import { IconButton, type IconButtonProps } from './button.tsx'
import { controlHeights, type ControlSize } from './core/control-sizes.ts'
import { mergeClassNames } from './core/merge-class-names.ts'
import type { PartProps } from './core/part-props.ts'
import { InputBase, type InputBaseProps } from './input.tsx'
import { inputStyles } from './input-styles.ts'

type GroupVariant = 'default' | 'floating' | 'hairline' | 'composer' | 'soft'

const GroupContext = createContext<{ size: ControlSize; variant: GroupVariant }>({ size: 'md', variant: 'default' })

const entries = 'input, textarea, [contenteditable=true]'
const ownTargets = `${entries}, button, a, [role=button]`

const sizes = {
  sm: 'rounded-sm text-ui-sm pointer-coarse:text-ui-sm',
  md: '',
  lg: 'rounded-lg',
}

const entryOutline =
  'has-[:is(input,textarea,[contenteditable=true]):focus-visible]:outline-2 has-[:is(input,textarea,[contenteditable=true]):focus-visible]:-outline-offset-1 has-[:is(input,textarea,[contenteditable=true]):focus-visible]:outline-focus has-aria-invalid:outline-tone-danger'

const entryRing =
  'has-[:is(input,textarea,[contenteditable=true]):focus-visible]:border-transparent has-[:is(input,textarea,[contenteditable=true]):focus-visible]:ring-2 has-[:is(input,textarea,[contenteditable=true]):focus-visible]:ring-focus-input'

const variants: Record<GroupVariant, string> = {
  default: `hover:border-fg-subtle ${entryOutline}`,
  floating: `rounded-xl bg-raised shadow-lift-md hover:border-line-control ${entryOutline}`,
  hairline:
    'rounded-xl border-0 bg-bg ring-1 ring-fg/10 focus-within:shadow-[0_0_0_4px_--alpha(var(--color-fg)/4%)] focus-within:ring-fg/18 dark:bg-field',
  composer: `rounded-panel bg-composer duration-150 ${entryRing}`,
  soft: `rounded-md bg-bg text-ui-md duration-150 pointer-coarse:text-ui-field dark:bg-field has-aria-invalid:not-focus-within:ring-2 has-aria-invalid:not-focus-within:ring-tone-danger/20 dark:has-aria-invalid:not-focus-within:ring-tone-danger/40 ${entryRing}`,
}

/** A press on the frame or on a text beside the input goes to the input. */
function focusEntry(event: MouseEvent<HTMLElement>) {
  const group = event.currentTarget
  const pressed = event.target as Element
  // A popup opened from the group reports its presses here too, although it lies elsewhere on the page.
  if (event.defaultPrevented || !group.contains(pressed) || pressed.closest(ownTargets)) return
  const entry = group.querySelector<HTMLElement>(entries)
  if (!entry || entry.matches(':disabled')) return
  event.preventDefault()
  entry.focus()
}

export interface InputGroupProps extends PartProps<'div'> {
  size?: ControlSize
  variant?: GroupVariant
}

export function InputGroup({ size = 'md', variant = 'default', className, onMouseDown, ...props }: InputGroupProps) {
  return (
    <GroupContext value={{ size, variant }}>
      <div
        role="group"
        className={mergeClassNames(
          'relative flex min-w-0 items-center',
          inputStyles.shell,
          controlHeights[size],
          sizes[size],
          variants[variant],
          'has-[:is(input,textarea):disabled]:cursor-not-allowed has-[:is(input,textarea):disabled]:border-line-strong has-[:is(input,textarea):disabled]:opacity-50 has-aria-invalid:border-tone-danger',
          'has-[>textarea]:h-auto has-[>[data-align^=block]]:h-auto has-[>[data-align^=block]]:flex-col has-[>[data-align^=block]]:items-stretch',
          className,
        )}
        onMouseDown={(event) => {
          onMouseDown?.(event)
          focusEntry(event)
        }}
        {...props}
      />
    </GroupContext>
  )
}

const edgePadding = { sm: 'first:ps-2 last:pe-2', md: 'first:ps-3 last:pe-3', lg: 'first:ps-3 last:pe-3' }

function useEntryFont() {
  const { variant } = use(GroupContext)
  return variant === 'composer' && 'text-ui-md leading-copy pointer-coarse:text-ui-field-narrow'
}

export type InputGroupInputProps = InputBaseProps & { invalid?: boolean }

export function InputGroupInput({ invalid, className, ...props }: InputGroupInputProps) {
  const { size, variant } = use(GroupContext)
  return (
    <InputBase
      aria-invalid={invalid || undefined}
      className={mergeClassNames(
        'min-w-0 flex-1 self-stretch truncate border-0 bg-transparent px-1.5 text-inherit outline-none placeholder:text-fg-subtle placeholder:opacity-100 disabled:cursor-not-allowed',
        edgePadding[size],
        variant === 'soft' && 'placeholder:text-fg-muted first:ps-2.5 last:pe-2.5',
        variant === 'hairline' && '[&::-webkit-search-cancel-button]:hidden',
        useEntryFont(),
        className,
      )}
      {...props}
    />
  )
}

export type InputGroupTextareaProps = Omit<PartProps<'textarea'>, 'defaultValue'> &
  Pick<InputBaseProps, 'onValueChange' | 'defaultValue'> & { invalid?: boolean }

export function InputGroupTextarea({ invalid, className, ...props }: InputGroupTextareaProps) {
  return (
    <InputBase
      render={<textarea />}
      aria-invalid={invalid || undefined}
      className={mergeClassNames(
        'field-sizing-content min-h-16 w-full resize-none border-0 bg-transparent px-2.5 py-2 text-inherit outline-none placeholder:text-fg-muted placeholder:opacity-100 disabled:cursor-not-allowed',
        useEntryFont(),
        className,
      )}
      {...(props as InputBaseProps)}
    />
  )
}

const addonPlaces = {
  start: 'ps-2 has-[>button]:ps-1',
  end: 'pe-2 has-[>button]:pe-1',
  'block-start': 'order-first w-full p-2',
  'block-end': 'order-last w-full p-2',
}

export interface InputGroupAddonProps extends PartProps<'div'> {
  align?: keyof typeof addonPlaces
}

export function InputGroupAddon({ align = 'start', className, ...props }: InputGroupAddonProps) {
  const { variant } = use(GroupContext)
  return (
    <div
      data-align={align}
      className={mergeClassNames(
        'flex shrink-0 cursor-text items-center gap-1 text-ui-sm text-fg-muted select-none',
        addonPlaces[align],
        variant === 'soft' && 'font-medium',
        className,
      )}
      {...props}
    />
  )
}

export function InputGroupButton({ className, ...props }: IconButtonProps) {
  const { variant } = use(GroupContext)
  return (
    <IconButton
      type="button"
      variant="ghost"
      size="xs"
      className={mergeClassNames(
        'focus-visible:-outline-offset-2',
        variant === 'composer' || variant === 'soft' ? 'rounded-md' : 'rounded-ui-xs',
        className,
      )}
      {...props}
    />
  )
}
