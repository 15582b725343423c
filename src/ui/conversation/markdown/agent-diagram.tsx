import { type MouseEvent, type ReactNode, use, useEffect, useState } from 'react'
import { normalizeWebUrl } from '#shared/web-address.ts'
import { Skeleton } from '#ui/base/kit/skeleton.tsx'
import { UndrawnDiagram } from './undrawn-diagram.tsx'
import { AgentCodeBlock } from './code-block.tsx'
import { type RenderedDiagram, renderDiagram } from './diagram.ts'
import { MarkdownOptionsContext } from './markdown-options.ts'

export interface AgentDiagramProps {
  source: string
  /** The block's own children, shown when the diagram can't be drawn. */
  code: ReactNode
}

export function AgentDiagram({ source, code }: AgentDiagramProps) {
  const { wanted, onOpenLink } = use(MarkdownOptionsContext)
  const diagram = useDiagram(source)
  if (!diagram) {
    return (
      <div role="status" aria-label="Drawing chart">
        <Skeleton className="h-48 w-full rounded-lg" />
      </div>
    )
  }
  if (diagram === 'failed') return <AgentCodeBlock>{code}</AgentCodeBlock>
  if (diagram.fetches && !wanted.has(source)) return <UndrawnDiagram source={source}>{code}</UndrawnDiagram>

  // A diagram's links name no window of their own, so the page would go away.
  function openLink(event: MouseEvent) {
    const link = event.target instanceof Element ? event.target.closest('a') : null
    if (!link) return
    event.preventDefault()
    const url = normalizeWebUrl(link.getAttribute('href') ?? link.getAttribute('xlink:href') ?? '')
    if (!url) return
    if (onOpenLink) onOpenLink(url)
    else window.open(url, '_blank', 'noopener,noreferrer')
  }
  return (
    <figure
      aria-label="Diagram"
      className="agent-diagram"
      dir="ltr"
      onClick={openLink}
      dangerouslySetInnerHTML={{ __html: diagram.svg }}
    />
  )
}

function useDiagram(source: string): RenderedDiagram | 'failed' | null {
  const [state, setState] = useState<{ source: string; diagram: RenderedDiagram | 'failed' } | null>(null)
  useEffect(() => {
    let isCurrent = true
    const show = (diagram: RenderedDiagram | 'failed') => {
      if (isCurrent) setState({ source, diagram })
    }
    renderDiagram(source).then(show, () => show('failed'))
    return () => {
      isCurrent = false
    }
  }, [source])
  return state?.source === source ? state.diagram : null
}
