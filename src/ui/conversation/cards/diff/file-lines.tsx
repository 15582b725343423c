import { type CSSProperties, Fragment } from 'react'
import type { DiffHunk, DiffLine, ReviewComment } from '#shared/records/cards/diff.ts'
import { CardPill } from '../kit/marks.tsx'
import type { PillTone } from '../kit/tones.ts'
import { linesWithComments } from './diff-model.ts'

export function FileLines({ hunks, comments }: { hunks: readonly DiffHunk[]; comments: readonly ReviewComment[] }) {
  return linesWithComments(hunks, comments).map((lines, index) => {
    const { old_start, new_start } = hunks[index]!
    const digits = String(Math.max(old_start, new_start) + lines.length).length
    return (
      <div
        key={index}
        className="diff-hunk"
        data-long={lines.length > 40 || undefined}
        style={{ '--digits': digits } as CSSProperties}
      >
        <p>
          @@ −{old_start} +{new_start} @@
        </p>
        {lines.map((line, position) => (
          <Fragment key={position}>
            <Line line={line} isCommented={line.comments.length > 0} />
            {line.comments.map((comment) => (
              <CommentBox key={comment.id} comment={comment} />
            ))}
          </Fragment>
        ))}
      </div>
    )
  })
}

const ops = { '+': 'added', '-': 'removed', ' ': undefined }

/** The style sheet draws the sign, and says it in words to those who hear the page. */
function Line({
  line,
  isCommented = false,
}: {
  line: Partial<DiffLine> & Pick<DiffLine, 'op' | 'text'>
  isCommented?: boolean
}) {
  return (
    <div className="diff-line" data-op={ops[line.op]} data-commented={isCommented || undefined}>
      <span>{line.old}</span>
      <span>{line.new}</span>
      <code>{line.text || ' '}</code>
    </div>
  )
}

const severities: Record<NonNullable<ReviewComment['severity']>, { tone: PillTone; label: string }> = {
  blocking: { tone: 'red', label: 'Blocking' },
  issue: { tone: 'amber', label: 'Issue' },
  suggestion: { tone: 'blue', label: 'Suggestion' },
  nit: { tone: 'plain', label: 'Nit' },
}

function CommentBox({ comment }: { comment: ReviewComment }) {
  const { tone, label } = severities[comment.severity ?? 'suggestion']
  const place = `line ${comment.line}${comment.side === 'old' ? ', before the change' : ''}`
  return (
    <div role="group" aria-label={`orlet’s comment on ${place}`} className="diff-comment">
      <p>
        <CardPill tone={tone}>{label}</CardPill> <span className="card-muted">{place}</span>
      </p>
      <p className="whitespace-pre-line">{comment.body}</p>
      {comment.suggestion !== undefined && (
        <div className="diff-suggestion">
          <h4>Suggested change</h4>
          <Line line={{ op: '+', text: comment.suggestion }} />
        </div>
      )}
    </div>
  )
}
