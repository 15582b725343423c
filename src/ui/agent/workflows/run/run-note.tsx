import type { RunNoteText } from '../texts/run-texts.ts'
import { ErrorBlock, Fold, WrappedParagraph } from './text-blocks.tsx'

/** What a run says about itself. */
export function RunNote({ text, broken }: RunNoteText) {
  if (!broken) return <WrappedParagraph text={text} />
  return (
    <div>
      <WrappedParagraph text="A step failed. Ask the agent in chat to fix it, then retry the step." />
      <Fold label="Error details">
        <ErrorBlock text={text} />
      </Fold>
    </div>
  )
}
