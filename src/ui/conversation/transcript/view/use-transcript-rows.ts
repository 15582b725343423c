import { useMemo, useState } from 'react'
import type { PresentedMessage } from '#ui/state/conversation/types.ts'
import { createArrangement } from '../model/arrange-rows.ts'
import { createArrivals } from '../model/arrivals.ts'
import { createBlocks, type RowBlock } from '../model/blocks.ts'
import { createRowMemo } from '../model/row-memo.ts'
import type { Viewer } from '../model/senders.ts'

export interface TranscriptRowsOptions {
  messages: readonly PresentedMessage[]
  viewer?: Viewer | null | undefined
  isWorking: boolean
  isLoading: boolean
  isDeferring: boolean
}

/** The rows of a conversation, ready to be shown. Each step keeps what has not changed since the last time. */
export function useTranscriptRows({
  messages,
  viewer,
  isWorking,
  isLoading,
  isDeferring,
}: TranscriptRowsOptions): readonly RowBlock[] {
  const [steps] = useState(() => ({
    group: createRowMemo(),
    arrivals: createArrivals(),
    arrange: createArrangement(),
    cut: createBlocks(),
  }))
  return useMemo(() => {
    const rows = steps.group(messages, isWorking)
    return steps.cut(steps.arrange(rows, viewer, steps.arrivals(rows, isLoading)), isDeferring)
  }, [steps, messages, viewer, isWorking, isLoading, isDeferring])
}
