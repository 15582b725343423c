import type { ChangedFile, DiffSpec, ReviewComment } from '#shared/records/cards/diff.ts'
import { countWithNoun } from '../format/words.ts'
import { CardFold } from '../frame/card-fold.tsx'
import { CardFootnote, type DataCardProps, OrletCardFrame } from '../frame/card-frame.tsx'
import { CardIcon } from '../kit/icon.tsx'
import { CardPill } from '../kit/marks.tsx'
import { CardStatusGlyph } from '../kit/status-glyph.tsx'
import { ChangeSize } from '../records/record-value.tsx'
import { noteWithoutLines, totalsOf, unreadFootnote, unreadNote } from './diff-model.ts'
import { FileLines } from './file-lines.tsx'
import './diff.css'

/** A code change that the agent reviewed, and what it didn't read of it. */
export function OrletDiffCard({ spec, ...frame }: DataCardProps<DiffSpec>) {
  const { files, comments = [] } = spec
  const totals = totalsOf(spec)
  const footnote = unreadFootnote(totals.unread)
  return (
    <OrletCardFrame
      {...frame}
      spec={spec}
      empty="The change has no files."
      footer={footnote && <CardFootnote>{[footnote, spec.footnote].filter(Boolean).join(' ')}</CardFootnote>}
    >
      <p className="card-facts diff-summary">
        <span>{countWithNoun(files.length, 'file')}</span>
        <span>
          <ChangeSize added={totals.additions} removed={totals.deletions} />
        </span>
        <span>{comments.length > 0 ? countWithNoun(comments.length, 'comment') : 'no comments'} from orlet</span>
        {totals.unread > 0 && (
          <span className="diff-unread">
            <CardStatusGlyph status="warn" />
            {totals.unread} not read
          </span>
        )}
      </p>
      <div className="diff-files">
        {files.map((file) => (
          <FileSection
            key={file.path}
            file={file}
            comments={comments.filter(({ path }) => path === file.path)}
            hasComments={comments.length > 0}
          />
        ))}
      </div>
    </OrletCardFrame>
  )
}

interface FileSectionProps {
  file: ChangedFile
  comments: readonly ReviewComment[]
  /** The change has some, here or in another file. */
  hasComments: boolean
}

function FileSection({ file, comments, hasComments }: FileSectionProps) {
  const header = <FileHeader file={file} commentCount={comments.length} />
  if (file.hunks?.length) {
    return (
      <section>
        <CardFold summary={header} isOpenAtFirst={!hasComments || comments.length > 0} className="diff-file">
          <FileLines hunks={file.hunks} comments={comments} />
        </CardFold>
      </section>
    )
  }
  return (
    <section>
      <div className="diff-file diff-file-bare">{header}</div>
      {file.unread_reason === undefined ? (
        <p className="diff-note">{noteWithoutLines(file)}</p>
      ) : (
        <p className="diff-note">
          <CardStatusGlyph status="warn" />
          <span>
            <b>orlet did not read this file.</b> {unreadNote(file.unread_reason)}
          </span>
        </p>
      )}
    </section>
  )
}

const statusLabels: Partial<Record<ChangedFile['status'], string>> = {
  added: 'Added',
  deleted: 'Deleted',
  renamed: 'Renamed',
  binary: 'Binary',
}

function FileHeader({ file, commentCount }: { file: ChangedFile; commentCount: number }) {
  const { path, old_path, status, additions, deletions, unread_reason } = file
  const label = statusLabels[status]
  return (
    <>
      <span className="diff-path card-mono">
        {old_path && (
          <>
            <s>{old_path}</s> <CardIcon name="arrow" size={12} />
            <span className="sr-only"> renamed to </span>{' '}
          </>
        )}
        {path}
      </span>
      {label && <CardPill tone="plain">{label}</CardPill>}
      {unread_reason !== undefined && <CardPill tone="amber">Not read</CardPill>}
      {commentCount > 0 && <span className="card-muted">{countWithNoun(commentCount, 'comment')}</span>}
      <span className="diff-size">
        {additions === 0 && deletions === 0 ? (
          <span className="card-muted">no line changes</span>
        ) : (
          <ChangeSize added={additions} removed={deletions} />
        )}
      </span>
    </>
  )
}
