import { lazy, memo, Suspense, use, useId, useLayoutEffect, useRef } from 'react'
import {
  Block,
  type BlockProps,
  type Components,
  defaultRehypePlugins,
  defaultRemarkPlugins,
  Streamdown,
  type StreamdownProps,
  useIsCodeFenceIncomplete,
} from 'streamdown/core'
import { Icon } from '#ui/base/kit/icon.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { AgentCodeBlock, extractCodeBlock } from './code-block.tsx'
import { isDiagramSource } from './diagram.ts'
import { createFadeIn, type FadeIn } from './fade-in.ts'
import { arrangeImageRows } from './image-rows.ts'
import { MarkdownImage } from './markdown-images.tsx'
import { MarkdownLink } from './markdown-links.tsx'
import { MarkdownOptionsContext } from './markdown-options.ts'
import { type ElementProps, keepLines, markElements, nameUnopenable, quoteHtml, skipHtml } from './markdown-tree.ts'
import { readSimpleParagraph } from './simple-paragraph.tsx'
import { limitCells, limitMarks, limitNesting } from './text-limits.ts'
import { UndrawnDiagram } from './undrawn-diagram.tsx'

type Pluggable = NonNullable<StreamdownProps['rehypePlugins']>[number]

const AgentDiagram = lazy(async () => ({ default: (await import('./agent-diagram.tsx')).AgentDiagram }))

function FencedCode({ children }: ElementProps<'pre'>) {
  const { wanted } = use(MarkdownOptionsContext)
  const isIncomplete = useIsCodeFenceIncomplete()
  const { language, text } = extractCodeBlock(children)
  if (language !== 'mermaid' || isIncomplete || !isDiagramSource(text, true)) {
    return <AgentCodeBlock>{children}</AgentCodeBlock>
  }
  if (!isDiagramSource(text, wanted.has(text))) return <UndrawnDiagram source={text}>{children}</UndrawnDiagram>
  return (
    <Suspense fallback={<div role="status" aria-label="Drawing chart" className="shimmer-fill h-48 rounded-lg" />}>
      <AgentDiagram source={text} code={children} />
    </Suspense>
  )
}

function TaskBox({ type, checked }: ElementProps<'input'>) {
  if (type !== 'checkbox') return null
  return (
    <span
      role="img"
      aria-label={checked ? 'Done' : 'To do'}
      className="agent-task-box"
      data-checked={checked || undefined}
    >
      {checked && <Icon icon={iconRegistry.Check} size="xs" />}
    </span>
  )
}

function ScrollingTable({ children, dir }: ElementProps<'table'>) {
  return (
    <section className="typeset-scroll" aria-label="Table" tabIndex={0} dir={dir}>
      <table>{children}</table>
    </section>
  )
}

/** Plain elements leave the look to the style sheet. */
const plainElements = Object.fromEntries(
  'p h1 h2 h3 h4 h5 h6 ul ol li hr strong blockquote thead tbody tr th td sup sub code'
    .split(' ')
    .map((tag) => [tag, tag as 'p']),
)

const components: Components = {
  ...plainElements,
  a: MarkdownLink,
  img: MarkdownImage,
  input: TaskBox,
  pre: FencedCode,
  table: ScrollingTable,
}

/** The renderer compares the options of its plugins for every text, which costs more than a short text itself. */
function withoutOptions(entry: Pluggable): Pluggable {
  if (!Array.isArray(entry)) return entry
  const [plugin, ...options] = entry as [(...args: unknown[]) => undefined, ...unknown[]]
  return function (this: unknown) {
    return plugin.apply(this, options)
  }
}

const [gfm] = defaultRemarkPlugins.gfm as Extract<Pluggable, unknown[]>
const parserPlugins = {
  ...defaultRemarkPlugins,
  // A single tilde strikes nothing out: people write it for "about", or in a range such as 5~10.
  gfm: [gfm, { singleTilde: false }] satisfies Pluggable,
}
const remarkPlugins = [...Object.values(parserPlugins).map(withoutOptions), limitMarks, limitCells]
const agentPlugins = [...remarkPlugins, skipHtml]
const personPlugins = [...remarkPlugins, quoteHtml, keepLines]
const rehypePlugins = [
  nameUnopenable,
  ...Object.values(defaultRehypePlugins).map(withoutOptions),
  arrangeImageRows,
  markElements,
]

/** From here on, a text is never read again as a whole. */
const longText = 20_000

/** A finished block is not drawn again when the text around it stops growing. */
const LastingBlock = memo(
  (block: BlockProps) => {
    const words = readSimpleParagraph(block.content)
    return words ? <p dir="auto">{words}</p> : <Block {...block} />
  },
  (before, after) =>
    before.content === after.content && before.isIncomplete === after.isIncomplete && before.dir === after.dir,
)

/** New words fade in while the text grows. Returns the mark of the element, to which the renderer gives no reference. */
function useFadeIn(text: string, isGrowing: boolean): string {
  const mark = useId()
  const fadeIn = useRef<FadeIn>(null)
  useLayoutEffect(() => {
    if (!isGrowing || matchMedia('(prefers-reduced-motion: reduce)').matches) return
    const element = document.querySelector(`[data-words="${mark}"]`)
    fadeIn.current = element && createFadeIn(element)
    return () => {
      fadeIn.current?.end()
      fadeIn.current = null
    }
  }, [mark, isGrowing])
  useLayoutEffect(() => fadeIn.current?.update(), [text])
  return mark
}

export interface RenderedMarkdownProps {
  text: string
  streaming: boolean
  /** The text has grown before the reader's eyes. */
  hasStreamed: boolean
  isTyped: boolean
  className: string
}

export const RenderedMarkdown = memo(({ text, streaming, hasStreamed, isTyped, className }: RenderedMarkdownProps) => {
  const isLong = text.length > longText
  // To read a text again as a whole takes time and draws everything anew. Only rows of images need it.
  const keepsBlocks = isLong || (hasStreamed && !text.includes('!['))
  const mark = useFadeIn(text, streaming)
  return (
    <Streamdown
      mode={streaming || keepsBlocks ? 'streaming' : 'static'}
      parseIncompleteMarkdown={streaming}
      BlockComponent={LastingBlock}
      isAnimating={streaming}
      controls={false}
      components={components}
      remarkPlugins={isTyped ? personPlugins : agentPlugins}
      rehypePlugins={rehypePlugins}
      className={className}
      aria-busy={streaming}
      data-streamed={hasStreamed || undefined}
      data-words={mark}
    >
      {limitNesting(text)}
    </Streamdown>
  )
})
RenderedMarkdown.displayName = 'RenderedMarkdown'
