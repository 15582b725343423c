import { useEffect, useState } from 'react'
import { FileName, readableFileName } from '#ui/base/common/file-name.tsx'
import { Button } from '#ui/base/kit/button.tsx'
import {
  Dialog,
  DialogBody,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#ui/base/kit/dialog.tsx'
import { Download } from '#ui/base/kit/icons/registry.ts'
import type { LibraryFile } from '#ui/state/api/records.ts'
import type { PreviewKind } from './library-files.ts'

export interface PreviewedFile {
  readonly file: LibraryFile
  readonly kind: PreviewKind
  readonly content: Blob
}

export interface FilePreviewProps {
  preview: PreviewedFile
  onDownload: () => void
  onClose: () => void
}

/** A picture, a sound or a video, in the middle of the window. */
export function FilePreview({ preview: { file, kind, content }, onDownload, onClose }: FilePreviewProps) {
  const url = useObjectUrl(content)
  const title = readableFileName(file.title ?? file.filename)
  const name = readableFileName(file.filename)
  const media = 'max-h-[70vh] max-w-full rounded-md'
  return (
    <Dialog open onOpenChange={(open) => open || onClose()}>
      <DialogContent className="w-fit max-w-[min(100%,75rem)] min-w-80">
        <DialogHeader>
          <DialogTitle>
            <FileName name={title} />
          </DialogTitle>
          {title !== name && (
            <DialogDescription>
              <FileName name={name} />
            </DialogDescription>
          )}
        </DialogHeader>
        <DialogBody className="flex justify-center">
          {kind === 'image' && <img src={url} alt={title} className={media} />}
          {kind === 'audio' && <audio src={url} controls className="w-full" />}
          {kind === 'video' && <video src={url} controls className={media} />}
        </DialogBody>
        <DialogFooter>
          <Button variant="primary" icon={Download} onClick={onDownload}>
            Download
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

/** Another file needs another preview. */
function useObjectUrl(content: Blob): string {
  const [url] = useState(() => URL.createObjectURL(content))
  useEffect(() => () => URL.revokeObjectURL(url), [url])
  return url
}
