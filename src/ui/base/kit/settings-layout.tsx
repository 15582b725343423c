import { Children, Fragment, isValidElement, useId, type HTMLAttributes, type ReactNode } from 'react'
import { mergeClassNames } from './core/merge-class-names.ts'
import type { PartProps } from './core/part-props.ts'

interface Row {
  key: string
  content: ReactNode
}

/**
 * The rows among the children. Fragments are opened up, so that every row gets its own line. A key of a row that comes
 * in a list counts in this list only.
 */
function settingsRows(children: ReactNode, openFragments: boolean, prefix = ''): Row[] {
  return Children.toArray(children).flatMap((child, index): Row | Row[] => {
    const element = isValidElement<{ children?: ReactNode }>(child) ? child : null
    const key = `${prefix}${element?.key ?? index}`
    if (openFragments && element?.type === Fragment) return settingsRows(element.props.children, true, `${key}/`)
    return { key, content: child }
  })
}

export interface SettingsSectionProps extends Omit<PartProps<'section'>, 'title'> {
  title: ReactNode
  action?: ReactNode
}

export function SettingsSection({ title, action, className, children, ...props }: SettingsSectionProps) {
  const headingId = useId()
  const rows = settingsRows(children, true)
  return (
    <section aria-labelledby={headingId} className={className} {...props}>
      <div className="flex min-h-control-md items-center justify-between gap-3">
        <h3 id={headingId} className="min-w-0 text-ui-md leading-label font-medium text-fg-muted">
          {title}
        </h3>
        {action}
      </div>
      {rows.length > 0 && (
        <SettingsList className="pt-3">
          {rows.map(({ key, content }) => (
            <Fragment key={key}>{content}</Fragment>
          ))}
        </SettingsList>
      )}
    </section>
  )
}

export interface SettingsListProps extends HTMLAttributes<HTMLElement> {
  as?: 'div' | 'ul'
  density?: 'default' | 'compact'
}

export function SettingsList({
  as: List = 'div',
  density = 'default',
  className,
  children,
  ...props
}: SettingsListProps) {
  const Item = List === 'ul' ? 'li' : 'div'
  return (
    <List className={mergeClassNames('m-0 list-none p-0', className)} {...props}>
      {settingsRows(children, false).map(({ key, content }) => (
        <Item
          key={key}
          className={mergeClassNames(
            'border-b border-line first:pt-0 last:border-b-0 last:pb-0',
            density === 'compact' ? 'py-2' : 'py-4',
          )}
        >
          {content}
        </Item>
      ))}
    </List>
  )
}

export interface SettingsRowProps extends Omit<PartProps<'div'>, 'title'> {
  leading?: ReactNode
  title: ReactNode
  description?: ReactNode
  /** The id of the control that the title names. */
  htmlFor?: string
}

export function SettingsRow({ leading, title, description, htmlFor, className, children, ...props }: SettingsRowProps) {
  const titleLook = 'text-ui-md leading-label font-medium text-fg'
  return (
    <div className={mergeClassNames('flex items-center gap-3', className)} {...props}>
      {leading}
      <div className="flex min-w-0 flex-1 flex-col gap-1">
        {htmlFor ? (
          <label htmlFor={htmlFor} className={titleLook}>
            {title}
          </label>
        ) : (
          <p className={titleLook}>{title}</p>
        )}
        {description && <p className="text-ui-md leading-copy text-fg-muted">{description}</p>}
      </div>
      {children && <div className="flex shrink-0 items-center gap-2">{children}</div>}
    </div>
  )
}
