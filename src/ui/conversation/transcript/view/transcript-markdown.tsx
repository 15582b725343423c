import { AgentMarkdown, type AgentMarkdownProps } from '../../markdown/agent-markdown.tsx'
import { useTranscript } from './transcript-context.ts'

/** Formatted text with all that the transcript's host offers for links and pictures. */
export function TranscriptMarkdown(props: Pick<AgentMarkdownProps, 'text' | 'streaming' | 'isTyped' | 'className'>) {
  const { onOpenLink, libraryImages, pullRequests, allowRemoteImages } = useTranscript()
  return (
    <AgentMarkdown
      {...props}
      onOpenLink={onOpenLink}
      libraryImages={libraryImages}
      pullRequests={pullRequests}
      allowRemoteImages={allowRemoteImages}
    />
  )
}
