import { memo } from 'react'
import type { RowBlock } from '../model/blocks.ts'
import { TranscriptRow } from './transcript-row.tsx'

const placeholderRem = 10

/** A stretch of rows. One that is deferred costs no layout while it is out of sight. */
export const TranscriptBlock = memo(function TranscriptBlock({ block }: { block: RowBlock }) {
  return (
    <div
      // What stands out over the column, such as an outline, would be cut off at the edge of a deferred block. Isolated,
      // a block that has not changed is not painted anew with the one that grows.
      className="isolate -mx-6 px-6"
      style={{
        // Also while it is not deferred, since the browser has to learn the real size first. If the guess changed when
        // rows join there, the browser would not keep the reader's place.
        containIntrinsicBlockSize: `auto ${block.isDeferred ? `${block.rows.length * placeholderRem}rem` : 'none'}`,
        contentVisibility: block.isDeferred ? 'auto' : 'visible',
      }}
    >
      {block.rows.map((item) => (
        <TranscriptRow key={item.row.id} item={item} />
      ))}
    </div>
  )
})
