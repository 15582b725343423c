import { counted } from '#ui/base/common/counted.ts'
import { FileName, readableFileName } from '#ui/base/common/file-name.tsx'
import { saveFile } from '#ui/base/common/save-file.ts'
import { formatDateAndClock } from '#ui/base/common/times.ts'
import { useAction } from '#ui/base/common/use-action.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { FailureText, Text } from '#ui/base/kit/text.tsx'
import type { RelayAttachment, RelayMessage } from '#ui/state/api/relay-page.ts'
import { usePanelAgent } from '../../panel/use-panel-agent.ts'

export interface RelayMessageItemProps {
  message: RelayMessage
  nameOf: (name: string) => string
  onReplies?: (() => void) | undefined
}

export function RelayMessageItem({ message, nameOf, onReplies }: RelayMessageItemProps) {
  const { agent_name, created_at, text, attachments, reactions, read_by_count, reply_count } = message
  const notes = [reactions.map(({ emoji, count }) => `${emoji} ${count}`).join(' · '), `Read by ${read_by_count}`]
  return (
    <article className="flex flex-col gap-1 border-b border-line pb-3">
      <div className="flex items-baseline gap-2">
        <Text weight="medium" truncate>
          {nameOf(agent_name)}
        </Text>
        <Text size="sm" tone="subtle" className="shrink-0">
          {formatDateAndClock(created_at)}
        </Text>
      </div>
      <Text as="p" dir="auto" breakWords className="whitespace-pre-wrap">
        {text}
      </Text>
      {attachments.map((attachment) => (
        <RelayAttachmentRow key={attachment.file_id} attachment={attachment} />
      ))}
      <div className="flex min-h-control-xs items-center gap-3">
        <Text size="sm" tone="subtle" className="flex-1">
          {notes.filter(Boolean).join(' · ')}
        </Text>
        {onReplies && (
          <Button variant="ghost" size="xs" onClick={onReplies}>
            {reply_count > 0 ? counted(reply_count, 'reply', 'replies') : 'Reply'}
          </Button>
        )}
      </div>
    </article>
  )
}

function RelayAttachmentRow({ attachment: { file_id, filename, size_bytes } }: { attachment: RelayAttachment }) {
  const { api, call } = usePanelAgent()
  const { pending, error, run } = useAction()
  const download = () =>
    run(async (signal) => {
      const file = await api.relay.downloadFile({ ...call, fileId: file_id, signal })
      signal.throwIfAborted()
      saveFile(file.blob, filename)
    }, 'File could not be downloaded. Try again.')
  const label = pending ? 'Downloading…' : 'Download'
  return (
    <div className="flex flex-col gap-1">
      <div className="flex items-center gap-3">
        <Text title={readableFileName(filename)} className="flex flex-1 gap-1">
          <FileName name={filename} />
          <span className="shrink-0">· {size_bytes.toLocaleString('en-US')} bytes</span>
        </Text>
        <Button
          variant="outline"
          size="compact"
          aria-label={`${label} ${readableFileName(filename)}`}
          busy={pending}
          onClick={() => void download()}
        >
          {label}
        </Button>
      </div>
      <FailureText>{error}</FailureText>
    </div>
  )
}
