import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { VisuallyHidden } from '#ui/base/kit/text.tsx'

/** What Persian and Indian words, and emoji, are written with stays. */
const unseen = /(?!\u200c|\u200d|\ufe0f)[\p{Cc}\p{Cf}\p{Zl}\p{Zp}\p{Default_Ignorable_Code_Point}]/gu

/** The name as it can be read: signs that turn the direction would make "gpj.exe" an "exe.jpg". */
export const readableFileName = (name: string): string => name.replace(unseen, '')

const ending = /\.[^.\s]{1,10}$/u

/** Where it has no room, the name loses its middle and not what the file is. */
export function FileName({ name, className }: { name: string; className?: string }) {
  const readable = readableFileName(name)
  const start = readable.replace(ending, '')
  return (
    <span dir="auto" className={mergeClassNames('flex w-fit max-w-full min-w-0 whitespace-pre', className)}>
      {/* Read aloud or copied, two parts would be two words. */}
      <VisuallyHidden>{readable}</VisuallyHidden>
      <span aria-hidden className="truncate select-none">
        {start}
      </span>
      <span aria-hidden className="shrink-0 select-none">
        {readable.slice(start.length)}
      </span>
    </span>
  )
}
