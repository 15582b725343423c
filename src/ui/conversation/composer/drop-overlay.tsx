import { type DragEvent, type ReactNode, type RefObject, useState } from 'react'
import { lateComponent } from '#ui/base/common/late-component.tsx'
import type { MessageComposerHandle } from './message-composer.tsx'

const DropArea = lateComponent(async () => (await import('./drop-area.tsx')).DropArea)

/** Lets files be dropped anywhere on the pane around a composer. The pane must be positioned, and hold the overlay. */
export function useFileDropOverlay(composer: RefObject<MessageComposerHandle | null>): {
  onDragEnter: (event: DragEvent) => void
  overlay: ReactNode
} {
  const [dragged, setDragged] = useState<{ locked: boolean } | null>(null)
  return {
    onDragEnter(event) {
      if (event.dataTransfer.types.includes('Files')) setDragged({ locked: composer.current?.locked ?? true })
    },
    overlay: dragged && (
      <DropArea
        fallback={null}
        locked={dragged.locked}
        onLeave={() => setDragged(null)}
        onDrop={(files, folders) => {
          setDragged(null)
          composer.current?.addFiles(files, folders)
        }}
      />
    ),
  }
}
