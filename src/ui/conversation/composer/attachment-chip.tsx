import { type ReactNode, useEffect, useState } from 'react'
import { type Attachment, type AttachmentDraft, isAttachmentDraft } from '#ui/state/api/attachments.ts'
import { FileName, readableFileName } from '#ui/base/common/file-name.tsx'
import { onFirstClick } from '#ui/base/common/first-click.ts'
import { lateCode } from '#ui/base/common/late-code.ts'
import { IconButton } from '#ui/base/kit/button.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Icon } from '#ui/base/kit/icon.tsx'
import { RotateCw, X } from '#ui/base/kit/icons/registry.ts'

const useFileIcons = lateCode(() => import('./file-icon.ts'), { isOptional: true })

/** A file chosen through the desktop's own dialog. */
export interface NativeFile {
  readonly id: string
  readonly name: string
  /** Gives the picture, for a file that is one. */
  readonly loadPreview?: ((signal: AbortSignal) => Promise<Blob>) | undefined
}

type PictureSource = Blob | NonNullable<NativeFile['loadPreview']>

export const isPicture = ({ mimeType }: Attachment) => mimeType.startsWith('image/') && mimeType !== 'image/svg+xml'

/** A temporary address for the picture, for as long as it is shown. */
function usePictureAddress(source: PictureSource | undefined): string | null {
  const [address, setAddress] = useState<string | null>(null)
  useEffect(() => {
    if (!source) return
    const end = new AbortController()
    let made: string | null = null
    const show = (picture: Blob) => {
      if (end.signal.aborted) return
      made = URL.createObjectURL(picture)
      setAddress(made)
    }
    if (source instanceof Blob) show(source)
    else source(end.signal).then(show, () => undefined)
    return () => {
      end.abort()
      if (made) URL.revokeObjectURL(made)
      setAddress(null)
    }
  }, [source])
  return address
}

interface ChipProps {
  name: string
  /** Its address, when the file is a picture that can be shown. */
  picture?: string | null
  /** From 0 to 100 while the file uploads. */
  progress?: number | undefined
  hasFailed?: boolean
  error?: string | undefined
  locked: boolean
  onRetry?: (() => void) | undefined
  onRemove: () => void
}

function Chip({ name: givenName, picture, progress, hasFailed = false, error, locked, onRetry, onRemove }: ChipProps) {
  const name = readableFileName(givenName)
  const [brokenPicture, setBrokenPicture] = useState<string | null>(null)
  const isUploading = progress !== undefined
  const isReady = !isUploading && !hasFailed
  const detail = isUploading ? `Uploading ${progress}%` : hasFailed ? 'Didn’t upload' : null
  const title = error ? `${name}: ${error}` : name

  const retry = onRetry && <ChipButton icon={RotateCw} label={`Retry ${name}`} disabled={locked} onClick={onRetry} />
  const remove = (
    <ChipButton
      icon={X}
      label={`Remove ${name}`}
      disabled={locked}
      data-one-by-one
      onClick={onRemove}
      className={
        isReady
          ? 'opacity-0 group-hover/chip:opacity-100 focus-visible:opacity-100 data-disabled:opacity-0 pointer-coarse:opacity-100'
          : undefined
      }
    />
  )
  const bar = isUploading && (
    <span
      role="progressbar"
      aria-label={`Uploading ${name}`}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={progress}
      className="absolute inset-x-0 bottom-0 h-0.5 bg-line-soft"
    >
      <span className="block h-full bg-fg-muted transition-[width] duration-move" style={{ width: `${progress}%` }} />
    </span>
  )

  if (picture && picture !== brokenPicture) {
    return (
      <ChipFrame title={title} hasFailed={hasFailed} className="size-16">
        <img
          src={picture}
          alt={name}
          draggable={false}
          className={mergeClassNames('size-full object-cover', !isReady && 'opacity-25')}
          onError={() => setBrokenPicture(picture)}
        />
        {detail && (
          <span
            className={mergeClassNames(
              'absolute inset-x-1 bottom-1 text-center text-ui-xs leading-3.5 font-medium tabular-nums',
              hasFailed && 'text-tone-danger',
            )}
          >
            {detail}
          </span>
        )}
        <span className="absolute inset-x-1 top-1 flex justify-end gap-1">
          {retry}
          {remove}
        </span>
        {bar}
      </ChipFrame>
    )
  }

  return (
    <ChipFrame title={title} hasFailed={hasFailed} className="flex h-8 max-w-full items-center gap-2 ps-1 pe-2.5">
      <FileTile name={name} />
      <FileName name={name} className="max-w-50" />
      {detail && (
        <span className={mergeClassNames('shrink-0 tabular-nums', hasFailed ? 'text-tone-danger' : 'text-fg-muted')}>
          {detail}
        </span>
      )}
      <span
        className={mergeClassNames(
          'flex gap-0.5',
          isReady ? 'absolute end-1 *:shadow-[0_0_4px_4px_var(--color-composer)]' : '-me-1.5',
        )}
      >
        {retry}
        {remove}
      </span>
      {bar}
    </ChipFrame>
  )
}

function ChipFrame({
  title,
  hasFailed,
  className,
  children,
}: {
  title: string
  hasFailed: boolean
  className: string
  children: ReactNode
}) {
  return (
    <li
      title={title}
      className={mergeClassNames(
        'group/chip relative overflow-hidden rounded-md border border-line text-ui-compact',
        hasFailed && 'border-tone-danger/40',
        className,
      )}
    >
      {children}
    </li>
  )
}

function FileTile({ name }: { name: string }) {
  const look = useFileIcons(true)?.fileIcon(name)
  return (
    <span className={mergeClassNames('grid size-6 shrink-0 place-items-center rounded-ui-xs', look?.tone)}>
      {look && <Icon icon={look.icon} size="sm" />}
    </span>
  )
}

/** What follows a button that was pressed, in its own chip or the next one, comes to stand in its place. */
function ChipButton({
  className,
  onClick,
  ...props
}: Pick<Parameters<typeof IconButton>[0], 'icon' | 'label' | 'disabled'> & {
  className?: string | undefined
  onClick: () => void
}) {
  return (
    <IconButton
      type="button"
      size="xs"
      className={mergeClassNames('size-6 rounded-ui-xs bg-composer text-fg-muted', className)}
      onClick={onFirstClick(onClick)}
      {...props}
    />
  )
}

export interface AttachmentChipProps {
  attachment: Attachment
  sentBytes: number | undefined
  locked: boolean
  onRetry: (draft: AttachmentDraft, file: File) => void
  onRemove: () => void
}

export function AttachmentChip({ attachment, sentBytes, locked, onRetry, onRemove }: AttachmentChipProps) {
  const draft = isAttachmentDraft(attachment) ? attachment : null
  const canShow = isPicture(attachment)
  const fileAddress = usePictureAddress(canShow ? draft?.file : undefined)
  const inlineAddress =
    canShow && !isAttachmentDraft(attachment) ? `data:${attachment.mimeType};base64,${attachment.content}` : null
  const common = { name: attachment.fileName, picture: inlineAddress ?? fileAddress, locked, onRemove }
  if (!draft) return <Chip {...common} />

  const { status, byteSize, file, error } = draft
  const progress = byteSize > 0 ? Math.min(100, Math.floor(((sentBytes ?? 0) / byteSize) * 100)) : 0
  const hasFailed = status === 'failed'
  return (
    <Chip
      {...common}
      progress={status === 'uploading' ? progress : undefined}
      hasFailed={hasFailed}
      error={error}
      onRetry={hasFailed && file ? () => onRetry(draft, file) : undefined}
    />
  )
}

export function NativeFileChip({
  file,
  locked,
  onRemove,
}: {
  file: NativeFile
  locked: boolean
  onRemove: () => void
}) {
  const picture = usePictureAddress(file.loadPreview)
  return <Chip name={file.name} picture={picture} locked={locked} onRemove={onRemove} />
}
