import { useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import type { StackTraceSpec } from '#shared/records/cards/stack-trace.ts'
import { formatTimestamp } from '../format/times.ts'
import { CardButton } from '../kit/footer.tsx'
import { CardStatusGlyph } from '../kit/status-glyph.tsx'

type Breadcrumb = NonNullable<StackTraceSpec['breadcrumbs']>[number]

const shownAtFirst = 6

/** What happened before the error, the latest last. */
export function Breadcrumbs({ breadcrumbs, readAt }: { breadcrumbs: readonly Breadcrumb[]; readAt: string }) {
  const [showsAll, setShowsAll] = useState(false)
  const list = useRef<HTMLOListElement>(null)
  const earlier = breadcrumbs.length - shownAtFirst
  const showAll = () => {
    flushSync(() => setShowsAll(true))
    // The button is gone, and what it brought begins above where it stood.
    list.current?.querySelector('li')?.focus()
  }
  return (
    <section className="trace-crumbs">
      <h4>
        Before the error <span className="card-quiet">{breadcrumbs.length}</span>
      </h4>
      {earlier > 0 && !showsAll && (
        <CardButton variant="quiet" size="sm" onClick={showAll}>
          Show {earlier} earlier
        </CardButton>
      )}
      <ol ref={list}>
        {(showsAll ? breadcrumbs : breadcrumbs.slice(-shownAtFirst)).map((breadcrumb, index) => (
          <li key={index} tabIndex={-1} data-level={breadcrumb.level}>
            <time dateTime={breadcrumb.time}>{formatTimestamp(breadcrumb.time, readAt, undefined, false, true)}</time>
            <span className="trace-category">
              {breadcrumb.level === 'warning' && <CardStatusGlyph status="warn" label="warning" />}
              {breadcrumb.level === 'error' && <CardStatusGlyph status="fail" label="error" />}
              <span>{breadcrumb.category}</span>
            </span>
            <span className="trace-message">{breadcrumb.message}</span>
          </li>
        ))}
      </ol>
    </section>
  )
}
