import type { ComponentProps, ReactNode } from 'react'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { formatFullTimestamp, formatTimestamp, type Time } from '../format/times.ts'
import { CardIcon } from './icon.tsx'
import { CardStatusGlyph } from './status-glyph.tsx'
import './kit.css'

/** The card itself. What is inside asks for its width, not for that of the window. */
export function CardSurface({ className, ...props }: ComponentProps<'section'>) {
  return <section {...props} className={mergeClassNames('orlet-card', className)} />
}

/** Opens outside the application, which the page hears nothing of. */
export const newWindow = { target: '_blank', rel: 'noopener noreferrer' } as const

export interface CardHeaderProps {
  tool: string
  /** In place of the tool's own icon. */
  icon?: ReactNode
  /** Where inside the tool the data lies. */
  path?: string | undefined
  readAt?: Time | undefined
  href?: string | undefined
  linkLabel?: string | undefined
  status?: ReactNode
  /** The request waits for the person. */
  isAsking?: boolean
}

/** Where the data comes from and when it was read. */
export function CardHeader({ tool, icon, path, readAt, href, linkLabel, status, isAsking }: CardHeaderProps) {
  const target = linkLabel ?? path
  return (
    <header className="card-head">
      <span className="card-tile" data-asking={isAsking || undefined}>
        {icon ?? <CardIcon name={tool} size={16} />}
      </span>
      <span className="card-from">
        <b>{tool}</b>
        {path && <span className="card-wide"> · {path}</span>}
      </span>
      {status}
      {readAt !== undefined && (
        <span className="card-read-at">
          <span className="sr-only">as of </span>
          <ReadTime readAt={readAt} />
        </span>
      )}
      {href && (
        <a href={href} {...newWindow} className="card-open">
          <span className="card-open-label">Open in {tool}</span>
          {target && <span className="sr-only"> ({target})</span>}
          <CardIcon name="out" size={12} />
        </a>
      )}
    </header>
  )
}

/** The day is left out for the eye: it stands in the tooltip, and is read out. */
function ReadTime({ readAt }: { readAt: Time }) {
  const full = formatFullTimestamp(readAt)
  return (
    <time dateTime={new Date(readAt).toISOString()} title={full}>
      <span className="sr-only">{full}</span>
      <span aria-hidden="true">{formatTimestamp(readAt, readAt)}</span>
    </time>
  )
}

export function CardTitle({ id, count, children }: { id?: string; count?: ReactNode; children: ReactNode }) {
  return (
    <div className="card-title">
      <h3 id={id}>{children}</h3>
      {count !== null && count !== undefined && <span className="card-count">{count}</span>}
    </div>
  )
}

export function CardSubheading({ className, ...props }: ComponentProps<'p'>) {
  return <p {...props} className={mergeClassNames('card-subheading', className)} />
}

export function CardBody({ className, ...props }: ComponentProps<'div'>) {
  return <div {...props} className={mergeClassNames('card-body', className)} />
}

/** Says below the body what it leaves out. */
export function CardNotice({ action, children }: { action?: ReactNode; children: ReactNode }) {
  return (
    <div className="card-notice">
      <p>{children}</p>
      {action}
    </div>
  )
}

export interface CardBannerProps {
  tone?: 'red' | 'amber'
  action?: ReactNode
  children: ReactNode
}

/** Something is wrong (red) or needs care (amber). */
export function CardBanner({ tone = 'red', action, children }: CardBannerProps) {
  return (
    <div role={tone === 'red' ? 'alert' : undefined} className={`card-banner card-banner-${tone}`}>
      <CardStatusGlyph status={tone === 'red' ? 'fail' : 'warn'} />
      <div className="card-banner-text">{children}</div>
      {action}
    </div>
  )
}
