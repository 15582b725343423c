import type { ClipboardEvent, DragEvent } from 'react'
import { pastedFiles } from '#ui/conversation/composer/composer-field.ts'

const hasFiles = ({ dataTransfer }: DragEvent) => dataTransfer.types.includes('Files')

/** For the form of a new thread, which begins with words only. */
export const refuseFiles = (onRefused: () => void) => ({
  onDragEnter(event: DragEvent) {
    // The conversation that the form opened from would offer to take them.
    event.stopPropagation()
  },
  onDragOver(event: DragEvent) {
    // Else the browser would not tell of the drop.
    if (hasFiles(event)) event.preventDefault()
  },
  onDrop(event: DragEvent) {
    if (!hasFiles(event)) return
    event.preventDefault()
    onRefused()
  },
  onPaste(event: ClipboardEvent) {
    if (pastedFiles(event).length === 0) return
    event.preventDefault()
    onRefused()
  },
})
