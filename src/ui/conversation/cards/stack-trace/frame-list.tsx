import type { StackFrame } from '#shared/records/cards/stack-trace.ts'
import { countWithNoun, joinWithAnd } from '../format/words.ts'
import { CardFold } from '../frame/card-fold.tsx'
import { CardLink } from '../frame/card-link.tsx'
import { SidewaysScroll } from '../frame/sideways-scroll.tsx'
import { frameLocation, frameName, frameRows, packageNames } from './stack-trace-model.ts'

/** Frames that can't tell whose code they are stand in a plain list. */
export function FrameList({ frames, symbolicated }: { frames: readonly StackFrame[]; symbolicated: boolean }) {
  if (!symbolicated) {
    return (
      <ol className="trace-frames">
        {frames.map((frame, index) => (
          <li key={index}>
            <PlainFrame frame={frame} />
          </li>
        ))}
      </ol>
    )
  }
  return (
    <ol className="trace-frames">
      {frameRows(frames).map((row, index) => (
        <li key={index} data-top={(row.kind === 'frame' && row.isTop) || undefined}>
          {row.kind === 'frame' ? (
            <OwnFrame frame={row.frame} isTop={row.isTop} />
          ) : (
            <LibraryFrames frames={row.frames} />
          )}
        </li>
      ))}
    </ol>
  )
}

function FrameText({ frame, isTop = false, isLink = false }: { frame: StackFrame; isTop?: boolean; isLink?: boolean }) {
  return (
    <>
      <span className="trace-name card-mono">{frameName(frame)}</span>
      {isTop && <span className="trace-threw">threw here</span>}
      <span className="trace-location card-mono">
        <CardLink href={isLink ? frame.url : undefined}>
          <bdi dir="ltr">{frameLocation(frame)}</bdi>
        </CardLink>
      </span>
    </>
  )
}

function PlainFrame({ frame, isTop = false }: { frame: StackFrame; isTop?: boolean }) {
  return (
    <div className="trace-frame">
      <FrameText frame={frame} isTop={isTop} isLink />
    </div>
  )
}

function OwnFrame({ frame, isTop }: { frame: StackFrame; isTop: boolean }) {
  if (!frame.context) return <PlainFrame frame={frame} isTop={isTop} />
  return (
    <CardFold summary={<FrameText frame={frame} isTop={isTop} />} isOpenAtFirst={isTop}>
      <SourceLines context={frame.context} isTop={isTop} />
      {frame.url && (
        <p className="trace-link">
          <CardLink href={frame.url} className="card-link-plain">
            Open the source
          </CardLink>
        </p>
      )}
    </CardFold>
  )
}

function LibraryFrames({ frames }: { frames: readonly StackFrame[] }) {
  const summary = (
    <>
      <span className="shrink-0">{countWithNoun(frames.length, 'library frame')}</span>
      <span className="card-mono card-quiet card-cut">{joinWithAnd(packageNames(frames))}</span>
    </>
  )
  return (
    <CardFold summary={summary}>
      <ol className="trace-library">
        {frames.map((frame, index) => (
          <li key={index}>
            <PlainFrame frame={frame} />
            {frame.context && <SourceLines context={frame.context} />}
          </li>
        ))}
      </ol>
    </CardFold>
  )
}

function SourceLines({
  context: { start_line, lines, highlight },
  isTop = false,
}: {
  context: NonNullable<StackFrame['context']>
  isTop?: boolean
}) {
  return (
    <SidewaysScroll label="the source" className="card-code-block trace-source">
      <div>
        {lines.map((line, index) => {
          const number = start_line + index
          const hit = isTop ? 'bad' : 'neutral'
          return (
            <div key={number} data-hit={number === highlight ? hit : undefined}>
              <span>{number}</span>
              {line || ' '}
            </div>
          )
        })}
      </div>
    </SidewaysScroll>
  )
}
