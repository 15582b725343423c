import { Children, isValidElement, type ReactNode, type Ref, useId } from 'react'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Field, FieldContent, FieldDescription, FieldError, FieldLabel } from '#ui/base/kit/field.tsx'
import { Switch } from '#ui/base/kit/switch.tsx'
import { Text } from '#ui/base/kit/text.tsx'

export interface DeviceSectionProps {
  ref?: Ref<HTMLElement>
  title: string
  description?: string
  action?: ReactNode
  children: ReactNode
}

export function DeviceSection({ ref, title, description, action, children }: DeviceSectionProps) {
  const headingId = useId()
  return (
    <section ref={ref} aria-labelledby={headingId} className="mt-5">
      <div className="flex min-h-control-sm items-start gap-3 pb-1">
        <div className="min-w-0 flex-1">
          <Text as="h4" id={headingId} weight="semibold">
            {title}
          </Text>
          {description && <Note>{description}</Note>}
        </div>
        {action}
      </div>
      <div>{children}</div>
    </section>
  )
}

/** Lines part its rows, also from the list above. */
export function DeviceListGroup({ label, children }: { label: string; children: ReactNode }) {
  return (
    <ul aria-label={label} className="group/list">
      {Children.toArray(children).map((child, index) => (
        <li
          key={isValidElement(child) ? child.key : index}
          className="border-t border-line-soft group-first/list:first:border-t-0 empty:hidden"
        >
          {child}
        </li>
      ))}
    </ul>
  )
}

export function DeviceListRow({ className, children }: { className?: string; children: ReactNode }) {
  return <div className={mergeClassNames('flex min-h-control-lg items-center gap-3 py-2', className)}>{children}</div>
}

/** A sentence that explains. */
export const Note = ({ id, className, children }: { id?: string; className?: string; children: ReactNode }) => (
  <p id={id} className={mergeClassNames('text-ui-compact text-pretty wrap-anywhere text-fg-muted', className)}>
    {children}
  </p>
)

/** What there is to know about a whole section. */
export const Footnote = ({ className, children }: { className?: string; children: ReactNode }) => (
  <p className={mergeClassNames('text-ui-sm text-pretty text-fg-muted', className)}>{children}</p>
)

export interface DeviceSettingProps {
  label: string
  description?: string
  error?: string | null
  disabled?: boolean
  /** The control, which the label names. */
  children: ReactNode
}

export const DeviceSetting = ({ label, description, error, disabled = false, children }: DeviceSettingProps) => (
  <Field orientation="horizontal" disabled={disabled} className="gap-4 py-2.5">
    <FieldContent>
      <FieldLabel>{label}</FieldLabel>
      {description && <FieldDescription className="text-ui-compact text-pretty">{description}</FieldDescription>}
      {error && <FieldError>{error}</FieldError>}
    </FieldContent>
    {children}
  </Field>
)

export interface DeviceSwitchProps extends Omit<DeviceSettingProps, 'children'> {
  checked: boolean
  onChange: (checked: boolean) => void
}

export const DeviceSwitch = ({ checked, onChange, ...setting }: DeviceSwitchProps) => (
  <DeviceSetting {...setting}>
    <Switch size="sm" tone="neutral" checked={checked} onCheckedChange={(next) => onChange(next)} />
  </DeviceSetting>
)

/** What went wrong, and perhaps what to do about it. */
export const Alert = ({ children, action }: { children: ReactNode; action?: ReactNode }) => (
  <div className="flex items-start gap-3 py-2">
    <p role="alert" className="min-w-0 flex-1 text-ui-compact text-pretty wrap-anywhere text-tone-danger">
      {children}
    </p>
    {action}
  </div>
)
