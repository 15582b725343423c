import { type ReactNode, use } from 'react'
import { Button } from '#ui/base/kit/button.tsx'
import { AgentCodeBlock } from './code-block.tsx'
import { MarkdownOptionsContext } from './markdown-options.ts'

/** A diagram that would load pictures from somewhere. */
export function UndrawnDiagram({ source, children }: { source: string; children: ReactNode }) {
  const { allowRemoteImages, onWant } = use(MarkdownOptionsContext)
  return (
    <>
      <AgentCodeBlock>{children}</AgentCodeBlock>
      {allowRemoteImages && (
        <Button size="compact" variant="outline" className="mt-2" onClick={() => onWant(source)}>
          Draw with images from the web
        </Button>
      )}
    </>
  )
}
