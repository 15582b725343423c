import { type ReactNode, use } from 'react'
import { Button } from '#ui/base/kit/button.tsx'
import { AgentCodeBlock } from './code-block.tsx'
import { MarkdownOptionsContext } from './markdown-options.ts'

/** A diagram that would load pictures from somewhere. */
export function UndrawnDiagram({ children }: { children: ReactNode }) {
  const { loadRemoteImages } = use(MarkdownOptionsContext)
  return (
    <>
      <AgentCodeBlock>{children}</AgentCodeBlock>
      {loadRemoteImages && (
        <Button size="compact" variant="outline" className="mt-2" onClick={loadRemoteImages}>
          Draw with images from the web
        </Button>
      )}
    </>
  )
}
