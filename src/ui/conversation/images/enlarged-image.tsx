import type { MouseEventHandler } from 'react'
import { FileName } from '#ui/base/common/file-name.tsx'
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
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { VisuallyHidden } from '#ui/base/kit/text.tsx'
import type { ShownImage } from './use-lazy-image.ts'

export interface EnlargedImageProps {
  image: ShownImage
  label: string
  open: boolean
  onOpenChange: (open: boolean) => void
  onDownload?: MouseEventHandler | undefined
}

export function EnlargedImage({ image, label, open, onOpenChange, onDownload }: EnlargedImageProps) {
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent className="w-fit max-w-[min(100%,75rem)] min-w-80">
        <DialogHeader>
          <DialogTitle>
            <FileName name={label} />
          </DialogTitle>
          <VisuallyHidden>
            <DialogDescription>Full image preview. Download saves the original image.</DialogDescription>
          </VisuallyHidden>
        </DialogHeader>
        <DialogBody className="flex justify-center">
          <img src={image.url} alt={label} className="max-h-[75vh] max-w-full rounded-md object-contain" />
        </DialogBody>
        <DialogFooter>
          <Button variant="primary" icon={iconRegistry.Download} onClick={onDownload ?? (() => saveImage(image))}>
            Download image
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

function saveImage({ url, name }: ShownImage) {
  const link = document.createElement('a')
  link.href = url
  link.download = name
  link.click()
}
