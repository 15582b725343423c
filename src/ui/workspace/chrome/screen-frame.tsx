import type { ComponentProps, ReactNode } from 'react'
import { Button } from '#ui/base/kit/button.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import type { IconComponent } from '#ui/base/kit/icons/define-icon.tsx'
import { Icon } from '#ui/base/kit/icon.tsx'

export interface ScreenFrameProps extends Omit<ComponentProps<'section'>, 'title'> {
  title: string
  icon: IconComponent
  /** Beside the title. */
  hint?: ReactNode
  actions?: ReactNode
  onClose: () => void
}

/** A large screen in the place of the conversation. */
export function ScreenFrame({ title, icon, hint, actions, onClose, className, children, ...props }: ScreenFrameProps) {
  return (
    <section
      aria-label={title}
      tabIndex={-1}
      {...props}
      className={mergeClassNames(
        '@container/screen relative my-2 me-2 flex min-w-0 flex-1 flex-col overflow-hidden rounded-xl border border-sheet-edge bg-bg outline-none',
        className,
      )}
    >
      <header className="desktop-drag flex min-h-14 shrink-0 flex-wrap items-center gap-x-3 px-5 py-1 in-data-navigation-collapsed:in-data-[platform=darwin]:ps-13">
        <Icon icon={icon} size="lg" />
        <h1 className="m-0 min-w-0 truncate text-ui-lg font-semibold tracking-ui-tight">{title}</h1>
        {hint && <span className="hidden truncate text-ui-md text-fg-muted @min-[36rem]/screen:block">{hint}</span>}
        <span className="flex-1" />
        {actions && <span className="me-auto flex shrink-0">{actions}</span>}
        <Button variant="quiet" size="compact" flush="end" className="ms-auto" onClick={onClose}>
          Back to chat
        </Button>
      </header>
      {children}
    </section>
  )
}
