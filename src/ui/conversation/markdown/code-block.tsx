import { isValidElement, type ReactNode, use, useEffect, useRef, useState } from 'react'
import { IconButton } from '#ui/base/kit/button.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { copyText } from './copy-text.ts'
import { MarkdownOptionsContext } from './markdown-options.ts'

export interface ExtractedCode {
  readonly language: string
  readonly text: string
}

interface CodeElementProps {
  readonly className?: string
  readonly children?: ReactNode
}

/** Reads the children of a fenced block, as the renderer hands them over. */
export function extractCodeBlock(children: ReactNode): ExtractedCode {
  const first = (Array.isArray(children) ? children : [children]).find((child) =>
    isValidElement<CodeElementProps>(child),
  )
  const { className = '', children: content } = isValidElement<CodeElementProps>(first) ? first.props : {}
  return { language: /(?:^|\s)language-([\w+#.-]+)/.exec(className)?.[1] ?? '', text: joinText(content) }
}

function joinText(content: ReactNode): string {
  if (typeof content === 'string') return content
  if (Array.isArray(content)) return content.map(joinText).join('')
  return isValidElement<CodeElementProps>(content) ? joinText(content.props.children) : ''
}

const shownAsCopied = 1500

export function AgentCodeBlock({ children }: { children: ReactNode }) {
  const { cutText } = use(MarkdownOptionsContext)
  const { language, text } = extractCodeBlock(children)
  const isWhole = !cutText?.trimEnd().endsWith(text.trimEnd())
  return (
    <figure className="agent-code-block" data-language={language || undefined} dir="ltr">
      <pre tabIndex={0}>
        <code>{text}</code>
      </pre>
      {isWhole && <CopyButton text={text} />}
    </figure>
  )
}

function CopyButton({ text }: { text: string }) {
  const [isCopied, setIsCopied] = useState(false)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])

  function copy() {
    if (!copyText(text.replace(/\n$/, ''))) return
    setIsCopied(true)
    clearTimeout(timer.current)
    timer.current = setTimeout(() => setIsCopied(false), shownAsCopied)
  }

  return (
    <IconButton
      icon={isCopied ? iconRegistry.Check : iconRegistry.Copy}
      label={isCopied ? 'Copied' : 'Copy code'}
      size="xs"
      className="agent-code-copy"
      data-copied={isCopied || undefined}
      onClick={copy}
    />
  )
}
