import { type RefObject, useCallback, useRef } from 'react'
import { Dialog, DialogContent, DialogDescription, DialogTitle } from '#ui/base/kit/dialog.tsx'
import { VisuallyHidden } from '#ui/base/kit/text.tsx'
import type { ExtensionPopup, RemoteBrowserClient } from './client/snapshot.ts'
import type { FramePainter } from './frame-painter.ts'
import { RemotePageSurface } from './page-surface.tsx'

export interface ExtensionPopupDialogProps {
  client: RemoteBrowserClient
  painter: FramePainter
  popup: ExtensionPopup
  container: RefObject<HTMLElement | null>
}

const headHeight = 44

/** What an extension opens above the page, in the size that it wants. */
export function ExtensionPopupDialog({ client, painter, popup, container }: ExtensionPopupDialogProps) {
  const field = useRef<HTMLTextAreaElement>(null)
  const { targetId, width, height } = popup
  const stream = useCallback(() => client.streamExtensionPopup(targetId), [client, targetId])
  return (
    <Dialog
      open
      modal={false}
      disablePointerDismissal
      onOpenChange={(isOpen) => !isOpen && client.closeExtensionPopup()}
    >
      <DialogContent
        layout="inset"
        container={container}
        initialFocus={field}
        className="w-auto max-w-[calc(100%-2rem)] gap-0 overflow-hidden p-0"
      >
        <div className="flex max-w-full flex-col" style={{ width, height: height + headHeight }}>
          <div className="flex h-11 shrink-0 items-center px-3 pe-10">
            <DialogTitle className="truncate text-ui-md">{popup.name || 'Extension'}</DialogTitle>
            <VisuallyHidden>
              <DialogDescription>Extension running in the remote browser.</DialogDescription>
            </VisuallyHidden>
          </div>
          <div className="relative min-h-0 flex-1">
            <RemotePageSurface {...{ client, painter, field }} kind="extension" onCanvas={stream} />
          </div>
        </div>
      </DialogContent>
    </Dialog>
  )
}
