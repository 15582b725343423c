import { useState } from 'react'
import { flushSync } from 'react-dom'
import { Dialog, DialogClose, DialogContent } from '#ui/base/kit/dialog.tsx'
import { CommandList } from './command-list.tsx'
import type { CommandGroup } from './commands.ts'

export interface CommandPaletteProps {
  open: boolean
  onOpenChange: (open: boolean) => void
  groups: readonly CommandGroup[]
  onRun: (id: string) => void
  label?: string
  placeholder?: string
  emptyText?: string
  initialQuery?: string | undefined
}

export function CommandPalette({
  open,
  onOpenChange,
  groups,
  onRun,
  label = 'Command menu',
  placeholder = 'Search…',
  emptyText = 'No results',
  initialQuery,
}: CommandPaletteProps) {
  // Opened again while it still fades out, the list would keep what was typed into it.
  const [opening, setOpening] = useState({ open, count: 0 })
  if (opening.open !== open) setOpening({ open, count: opening.count + Number(open) })

  function choose(id: string) {
    // The dialog gives the focus back first; what runs may take it. Both happen before the next key is heard, which
    // would otherwise go to where the person was before.
    flushSync(() => onOpenChange(false))
    onRun(id)
  }
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent
        aria-label={label}
        showClose={false}
        size="md"
        className="mt-[calc(12dvh-2rem)] max-h-[min(30rem,76dvh)] max-w-xl self-start bg-raised duration-150 motion-safe:data-starting-style:scale-98"
      >
        <CommandList
          key={opening.count}
          groups={groups}
          label={label}
          placeholder={placeholder}
          emptyText={emptyText}
          initialQuery={initialQuery}
          onChoose={choose}
        />
        <DialogClose className="sr-only">Close</DialogClose>
      </DialogContent>
    </Dialog>
  )
}
