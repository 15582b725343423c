import { useMemo, useState } from 'react'
import { lateCode } from '#ui/base/common/late-code.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { focusPlace } from '#ui/base/kit/core/focus-place.ts'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { FallbackBoundary } from '#ui/base/kit/fallback-boundary.tsx'
import { beginningOf, hasEndlessWord } from './long-text.ts'
import { type MarkdownOptions, MarkdownOptionsContext } from './markdown-options.ts'
import { readSimpleParagraph } from './simple-paragraph.tsx'
import './markdown.css'

export { amberPillClasses, brandAccentClasses } from './accent-classes.ts'

export interface AgentMarkdownProps extends Partial<Omit<MarkdownOptions, 'wanted' | 'onWant' | 'cutText'>> {
  text: string
  streaming?: boolean | undefined
  /** A person wrote it, so its tags are there to be read. Those of an agent are left out. */
  isTyped?: boolean | undefined
  className?: string | undefined
}

const noneWanted: ReadonlySet<string> = new Set()

/** Anything that could be formatting, a link, or a block of its own. */
const formatting = /[*_`~[\]<>|\\#&@]|:\/\/|www\.|^[ \t]*(?:[-+=]|\d+[.)])|^(?: {4}|\t)| {2}$/im

const paragraphsOf = (text: string) => text.trimEnd().split(/\n\s*\n/)

/** Whether it can be shown without the renderer: most of what people write, and much of what agents do. */
const isSimple = (text: string) =>
  !formatting.test(text) || paragraphsOf(text).every((paragraph) => readSimpleParagraph(paragraph))

/** Without it the text stays readable. */
const useRenderer = lateCode(() => import('./markdown-renderer.tsx'), { isOptional: true })

/** The words of an agent, formatted. */
export function AgentMarkdown({
  text: wholeText,
  streaming = false,
  isTyped = false,
  className,
  onOpenLink,
  libraryImages,
  allowRemoteImages = true,
  pullRequests,
}: AgentMarkdownProps) {
  const [showsAll, setShowsAll] = useState(false)
  const text = useMemo(() => (showsAll ? wholeText : beginningOf(wholeText)), [showsAll, wholeText])
  const cutText = text === wholeText ? undefined : text
  // An address can carry what the agent knows to a stranger, so only a person makes the page ask for it.
  const [wanted, setWanted] = useState<ReadonlySet<string>>(noneWanted)
  const options = useMemo(
    () => ({
      onOpenLink,
      libraryImages,
      allowRemoteImages,
      wanted,
      onWant: (hostOrDiagram: string) => setWanted((known) => new Set(known).add(hostOrDiagram)),
      pullRequests,
      cutText,
    }),
    [onOpenLink, libraryImages, allowRemoteImages, wanted, pullRequests, cutText],
  )
  const [hasStreamed, setHasStreamed] = useState(streaming)
  if (streaming && !hasStreamed) setHasStreamed(true)
  // A conversation opens sooner when only the rest is parsed, and its first frame stays as it is.
  const isPlain = useMemo(() => !hasStreamed && isSimple(text), [hasStreamed, text])
  const renderer = useRenderer(!isPlain)
  const isEndless = useMemo(() => hasEndlessWord(text), [text])
  const classes = mergeClassNames(
    'typeset agent-transcript-prose',
    isTyped && 'agent-typed-words',
    isEndless && 'agent-endless-word',
    className,
  )
  const plain = <PlainText text={text} streaming={streaming} className={classes} />
  const more = cutText !== undefined && (
    <Button
      size="compact"
      variant="outline"
      className="mt-2"
      data-continues
      onClick={({ currentTarget }) => {
        // The button goes, and with it the focus.
        const message = currentTarget.closest('article')
        if (message) focusPlace(message)
        setShowsAll(true)
      }}
    >
      Show all
    </Button>
  )
  if (isPlain || !renderer) {
    return (
      <>
        {plain}
        {more}
      </>
    )
  }
  return (
    <FallbackBoundary subject={text} fallback={<div className="whitespace-pre-wrap">{plain}</div>}>
      <MarkdownOptionsContext value={options}>
        <renderer.RenderedMarkdown
          text={text}
          streaming={streaming}
          hasStreamed={hasStreamed}
          isTyped={isTyped}
          className={classes}
        />
      </MarkdownOptionsContext>
      {more}
    </FallbackBoundary>
  )
}

function PlainText({ text, streaming, className }: { text: string; streaming: boolean; className: string }) {
  return (
    <div className={className} aria-busy={streaming}>
      {paragraphsOf(text).map((paragraph, index) => (
        <p key={index} dir="auto">
          {readSimpleParagraph(paragraph) ?? paragraph}
        </p>
      ))}
    </div>
  )
}
