import { useEffect, useEffectEvent, useRef } from 'react'
import { Icon } from '#ui/base/kit/icon.tsx'
import { Paperclip } from '#ui/base/kit/icons/registry.ts'

/** A folder looks like a file of a few bytes there, and only its entry tells. */
function droppedFiles({ items }: DataTransfer): [files: File[], folders: string[]] {
  const files: File[] = []
  const folders: string[] = []
  for (const item of items) {
    const entry = item.webkitGetAsEntry()
    const file = item.getAsFile()
    if (entry?.isDirectory) folders.push(entry.name)
    else if (file) files.push(file)
  }
  return [files, folders]
}

/** Lies over the whole pane while files are dragged above it. */
export function DropArea({
  locked,
  onLeave,
  onDrop,
}: {
  locked: boolean
  onLeave: () => void
  onDrop: (files: readonly File[], folders: readonly string[]) => void
}) {
  const overlay = useRef<HTMLDivElement>(null)
  const leave = useEffectEvent(onLeave)
  useEffect(() => {
    // A quick drag is gone before the overlay has come under it, and leaves from what was there.
    const follow = ({ relatedTarget }: MouseEvent) => {
      if (relatedTarget !== overlay.current) leave()
    }
    addEventListener('dragleave', follow)
    return () => removeEventListener('dragleave', follow)
  }, [])
  return (
    <div
      ref={overlay}
      className="absolute inset-0 z-50 grid place-items-center rounded-[inherit] bg-bg/85 p-2 transition-opacity duration-hover starting:opacity-0"
      onDragOver={(event) => {
        event.preventDefault()
        event.dataTransfer.dropEffect = locked ? 'none' : 'copy'
      }}
      onDrop={(event) => {
        event.preventDefault()
        onDrop(...droppedFiles(event.dataTransfer))
      }}
    >
      <div className="pointer-events-none grid size-full place-items-center rounded-xl border border-dashed border-line-control text-ui-body font-medium">
        <span className={locked ? 'text-fg-muted' : 'flex items-center gap-2'}>
          {!locked && <Icon icon={Paperclip} />}
          {locked ? 'Files can’t be added right now' : 'Drop files to attach'}
        </span>
      </div>
    </div>
  )
}
