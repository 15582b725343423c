import { type ComponentProps, type ReactNode, type Ref, useEffect, useState } from 'react'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { type CardStatus, CardStatusGlyph } from './status-glyph.tsx'
import './footer.css'

export function CardFooter({ className, ...props }: ComponentProps<'div'>) {
  return <div {...props} className={mergeClassNames('card-footer', className)} />
}

export interface CardStatusLineProps extends ComponentProps<'p'> {
  /** Stands beside the status where the card is wide enough. */
  hint?: ReactNode
  tone?: 'quiet' | 'danger'
}

/** A card that comes is announced by its question. Its status would be read out before that, and is news only later. */
const quietMs = 1000

/** Says how the answer stands. It takes the focus when the control that had it is gone. */
export function CardStatusLine({ hint, tone = 'quiet', className, children, ...props }: CardStatusLineProps) {
  const [isNews, setIsNews] = useState(false)
  useEffect(() => {
    const timer = setTimeout(() => setIsNews(true), quietMs)
    return () => clearTimeout(timer)
  }, [])
  return (
    <p
      {...props}
      role="status"
      aria-live={isNews ? 'polite' : 'off'}
      tabIndex={-1}
      className={mergeClassNames('card-status-line', `card-status-${tone}`, className)}
    >
      {children}
      {hint && <span className="card-hint">{hint}</span>}
    </p>
  )
}

export function CardButtonRow({ children }: { children?: ReactNode }) {
  return <div className="card-buttons">{children}</div>
}

export interface CardButtonProps extends ComponentProps<'button'> {
  /** The main button of a card is its `default` one. */
  variant?: 'default' | 'danger' | 'quiet'
  size?: 'md' | 'sm'
  busy?: boolean
}

export function CardButton({
  variant = 'default',
  size = 'md',
  busy = false,
  className,
  children,
  ...props
}: CardButtonProps) {
  return (
    <button
      type="button"
      aria-busy={busy || undefined}
      {...props}
      className={mergeClassNames('card-button', `card-button-${variant}`, `card-button-${size}`, className)}
    >
      {busy && <CardStatusGlyph status="run" />}
      {children}
    </button>
  )
}

export interface CardResultFooterProps {
  status: CardStatus
  title: ReactNode
  detail?: ReactNode
  ref?: Ref<HTMLDivElement>
}

/** What became of a request that is over. */
export function CardResultFooter({ status, title, detail, ref }: CardResultFooterProps) {
  return (
    <div ref={ref} tabIndex={-1} className="card-result">
      <CardStatusGlyph status={status} />
      <div>
        <b>{title}</b>
        {detail && <p>{detail}</p>}
      </div>
    </div>
  )
}
