import { Dialog as HeadlessDialog } from '@base-ui/react/dialog'
import { mergeClassNames } from './core/merge-class-names.ts'
import { DialogBackdrop, DialogPanel, dialogPanelClasses } from './dialog-parts.tsx'
import { DialogPopup, type DialogPopupProps } from './dialog-popup.tsx'

export {
  DialogBackdrop,
  DialogBody,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  dialogPanelClasses,
  DialogTitle,
} from './dialog-parts.tsx'

export const Dialog = HeadlessDialog.Root
export const DialogTrigger = HeadlessDialog.Trigger
export const DialogClose = HeadlessDialog.Close

const widths = { sm: 'max-w-dialog-sm', md: 'max-w-dialog-md', lg: 'max-w-dialog-lg' }

const heights = {
  auto: '',
  md: 'h-[min(85dvh,var(--spacing-dialog-height-md))]',
  lg: 'h-[min(90dvh,var(--spacing-dialog-height-lg))]',
}

const motion =
  'transition-[opacity,scale] duration-move ease-ui-out data-ending-style:opacity-0 data-starting-style:opacity-0 motion-safe:data-ending-style:scale-98 motion-safe:data-starting-style:scale-96 motion-reduce:duration-hover'

const insetLook =
  'max-w-sm gap-4 border-0 bg-[var(--popover-fill,var(--color-raised))] p-4 leading-normal shadow-none ring-1 ring-fg/10'

/** What dialogs and sheets take alike. */
export interface PanelOptions {
  layout?: 'sections' | 'inset'
  showClose?: boolean
  closeLabel?: string
  /** `always` draws the backdrop for a dialog inside another one too. */
  backdrop?: boolean | 'always'
  keepMounted?: boolean
  container?: HeadlessDialog.Portal.Props['container']
}

export interface DialogContentProps extends DialogPopupProps, PanelOptions {
  size?: keyof typeof widths
  height?: keyof typeof heights
}

export function DialogContent({
  layout = 'sections',
  size = layout === 'sections' ? 'md' : undefined,
  height = 'auto',
  showClose = true,
  closeLabel,
  backdrop = true,
  keepMounted,
  container,
  className,
  children,
  ...props
}: DialogContentProps) {
  const inset = layout === 'inset'
  return (
    <HeadlessDialog.Portal keepMounted={keepMounted} container={container}>
      {backdrop && <DialogBackdrop force={backdrop === 'always'} />}
      <HeadlessDialog.Viewport className="fixed inset-0 z-50 flex items-center justify-center px-4 py-8">
        <DialogPopup
          className={mergeClassNames(
            dialogPanelClasses.panel,
            'no-drag relative max-h-full w-full rounded-xl bg-surface',
            inset && insetLook,
            size && widths[size],
            heights[height],
            motion,
            className,
          )}
          {...props}
        >
          <DialogPanel kind="dialog" isInset={inset} showClose={showClose} closeLabel={closeLabel}>
            {children}
          </DialogPanel>
        </DialogPopup>
      </HeadlessDialog.Viewport>
    </HeadlessDialog.Portal>
  )
}
