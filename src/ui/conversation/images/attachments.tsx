import { type MouseEventHandler, type ReactNode, useState } from 'react'
import { FileName, readableFileName } from '#ui/base/common/file-name.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { focusOutline } from '#ui/base/kit/core/states.ts'
import { Icon } from '#ui/base/kit/icon.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { Spinner } from '#ui/base/kit/spinner.tsx'
import { Text, VisuallyHidden } from '#ui/base/kit/text.tsx'
import type { LoadImage } from './image-cache.ts'
import { AgentImageThumbnail, AgentImageTile } from './image-tile.tsx'

export type FetchMessageImage = (messageId: string, index: number, signal: AbortSignal) => Promise<Blob>

interface MessageImage {
  readonly index: number
  readonly filename: string
  readonly mime_type: string
  /** Base64 text or the file itself, of an image that hasn't been sent yet. */
  readonly content?: string | Blob
}

export interface MessageWithAttachments {
  readonly id: string
  readonly nativeId?: string
  readonly images?: readonly MessageImage[]
  readonly localImages?: readonly MessageImage[]
  readonly files?: readonly { readonly filename: string }[]
  readonly sending?: boolean
  readonly delivery?: string
}

interface MessageImageProps {
  image: MessageImage
  messageId: string
  fetchImage: FetchMessageImage
}

const imagesOf = ({ localImages, images }: MessageWithAttachments) =>
  localImages?.length ? localImages : (images ?? [])

function localFile({ content = '', mime_type }: MessageImage): Blob {
  return typeof content === 'string' ? new Blob([Uint8Array.fromBase64(content)], { type: mime_type }) : content
}

function useMessageImage({ image, messageId, fetchImage }: MessageImageProps) {
  const [attempt, setAttempt] = useState(0)
  const { index, filename } = image
  const isLocal = image.content !== undefined
  const load: LoadImage = async (signal) => (isLocal ? localFile(image) : fetchImage(messageId, index, signal))
  return {
    // Each retry is a new tile, which fetches anew.
    key: [attempt, messageId, index, filename, isLocal ? 'local' : 'native'].join(':'),
    tile: {
      label: filename,
      load,
      resource: isLocal ? undefined : { owner: fetchImage, key: JSON.stringify([messageId, index, attempt]) },
      retry: () => setAttempt(attempt + 1),
    },
  }
}

function MessageImageTile(props: MessageImageProps) {
  const { key, tile } = useMessageImage(props)
  return <AgentImageTile key={key} {...tile} />
}

function MessageImageThumbnail(props: MessageImageProps) {
  const { key, tile } = useMessageImage(props)
  return <AgentImageThumbnail key={key} {...tile} />
}

/** The images that an agent answered with. */
export function AgentMessageImages({
  message,
  fetchImage,
}: {
  message: MessageWithAttachments
  fetchImage: FetchMessageImage
}) {
  const messageId = message.nativeId ?? message.id
  return (
    <div className="flex flex-wrap gap-3">
      {imagesOf(message).map((image) => (
        <MessageImageTile key={image.index} image={image} messageId={messageId} fetchImage={fetchImage} />
      ))}
    </div>
  )
}

/** The images and files that a person sent. */
export function AgentMessageAttachments({
  message,
  fetchImage,
}: {
  message: MessageWithAttachments
  fetchImage?: FetchMessageImage | undefined
}) {
  const images = fetchImage ? imagesOf(message) : []
  const files = message.files ?? []
  if (images.length === 0 && files.length === 0) return null
  const messageId = message.nativeId ?? message.id
  const isSending = message.sending || message.delivery === 'waiting'
  return (
    <AttachmentList>
      {fetchImage &&
        images.map((image) => (
          <li key={`image-${image.index}`} className="relative">
            <MessageImageThumbnail image={image} messageId={messageId} fetchImage={fetchImage} />
            {isSending && <AttachmentProgressOverlay label="Sending" fileName={image.filename} />}
          </li>
        ))}
      {files.map(({ filename }, index) => (
        <li key={`file-${index}`}>
          <AttachmentFileTile name={filename} />
        </li>
      ))}
    </AttachmentList>
  )
}

/** Stands at the end side, or at the start side within an element marked `data-align="start"`. */
export function AttachmentList({ children }: { children: ReactNode }) {
  return (
    <ul
      aria-label="Attachments"
      className="flex flex-wrap items-end justify-end gap-2 in-data-[align=start]:justify-start"
    >
      {children}
    </ul>
  )
}

const fileTile = 'flex h-16 w-60 max-w-full items-center rounded-lg border border-line bg-bg px-3 text-start'

export function AttachmentFileTile({ name, onDownload }: { name: string; onDownload?: MouseEventHandler | undefined }) {
  if (!onDownload) {
    return (
      <span title={readableFileName(name)} className={fileTile}>
        <AttachmentFileSummary fileName={name} />
      </span>
    )
  }
  return (
    <button
      type="button"
      title={readableFileName(name)}
      className={mergeClassNames(fileTile, focusOutline, 'cursor-pointer hover:bg-surface-hover')}
      onClick={onDownload}
    >
      <VisuallyHidden>Download </VisuallyHidden>
      <AttachmentFileSummary fileName={name} />
    </button>
  )
}

export interface AttachmentFileSummaryProps {
  fileName: string
  detail?: ReactNode
  failed?: boolean
}

export function AttachmentFileSummary({
  fileName,
  detail = fileTypeLabel(readableFileName(fileName)),
  failed = false,
}: AttachmentFileSummaryProps) {
  return (
    <span className="flex min-w-0 flex-1 items-center gap-2.5">
      <span className="flex size-9 shrink-0 items-center justify-center rounded-md bg-surface-hover text-fg-muted">
        <Icon icon={iconRegistry.FileText} />
      </span>
      <span className="min-w-0 flex-1">
        <Text weight="medium">
          <FileName name={fileName} />
        </Text>
        <Text truncate size="sm" tone={failed ? 'danger' : 'muted'}>
          {detail}
        </Text>
      </span>
    </span>
  )
}

export function AttachmentProgressOverlay({ label, fileName }: { label: string; fileName: string }) {
  return (
    <span
      role="status"
      aria-label={`${label} ${readableFileName(fileName)}`}
      className="pointer-events-none absolute inset-0 flex flex-col items-center justify-center gap-1 rounded-lg bg-black/50 text-white"
    >
      <Spinner size="sm" label={null} />
      <span className="text-ui-xs font-medium">{label}</span>
    </span>
  )
}

export function fileTypeLabel(name: string): string {
  const dot = name.lastIndexOf('.')
  return dot === -1 || dot === name.length - 1 ? 'File' : name.slice(dot + 1).toUpperCase()
}
