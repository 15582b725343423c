import { Dialog as HeadlessDialog } from '@base-ui/react/dialog'
import { mergeClassNames } from './core/merge-class-names.ts'
import type { PanelOptions } from './dialog.tsx'
import { DialogBackdrop, DialogPanel, dialogPanelClasses } from './dialog-parts.tsx'
import { DialogPopup, type DialogPopupProps } from './dialog-popup.tsx'

export const Sheet = HeadlessDialog.Root
export const SheetTrigger = HeadlessDialog.Trigger

const motion =
  'transition-[opacity,translate] duration-pane ease-ui-out data-ending-style:opacity-0 data-starting-style:opacity-0 motion-reduce:duration-hover'

const besideEdge = 'inset-y-0 w-sheet max-w-[calc(100vw-48px)]'

const sides = {
  right: `${besideEdge} right-0 border-s motion-safe:data-ending-style:translate-x-full motion-safe:data-starting-style:translate-x-full`,
  left: `${besideEdge} left-0 border-e motion-safe:data-ending-style:-translate-x-full motion-safe:data-starting-style:-translate-x-full`,
  bottom:
    'inset-x-0 bottom-0 mx-auto max-h-[85dvh] w-full max-w-sheet-bottom rounded-t-panel border-t bg-surface pb-[env(safe-area-inset-bottom)] duration-move ease-ui-in-out motion-safe:data-ending-style:translate-y-10 motion-safe:data-starting-style:translate-y-10 motion-reduce:duration-0',
}

const insetLook = 'gap-4 bg-clip-padding shadow-lift-lg'
const insetBesideEdge = 'w-3/4 sm:max-w-sm'

export interface SheetContentProps extends DialogPopupProps, PanelOptions {
  side?: keyof typeof sides
}

export function SheetContent({
  side = 'right',
  layout = 'sections',
  showClose = true,
  closeLabel,
  backdrop = true,
  keepMounted,
  container,
  className,
  children,
  ...props
}: SheetContentProps) {
  const inset = layout === 'inset'
  return (
    <HeadlessDialog.Portal keepMounted={keepMounted} container={container}>
      {backdrop && <DialogBackdrop force={backdrop === 'always'} />}
      <DialogPopup
        className={mergeClassNames(
          dialogPanelClasses.panel,
          'no-drag fixed z-50 border-0',
          motion,
          sides[side],
          inset && insetLook,
          inset && side !== 'bottom' && insetBesideEdge,
          className,
        )}
        {...props}
      >
        <DialogPanel kind="sheet" isInset={inset} showClose={showClose} closeLabel={closeLabel}>
          {children}
        </DialogPanel>
      </DialogPopup>
    </HeadlessDialog.Portal>
  )
}
