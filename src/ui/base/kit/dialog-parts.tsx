import { Dialog as HeadlessDialog } from '@base-ui/react/dialog'
import { createContext, type ReactNode, use } from 'react'
import { IconButton } from './button.tsx'
import { mergeClassNames } from './core/merge-class-names.ts'
import type { PartProps } from './core/part-props.ts'
import { iconRegistry } from './icons/registry.ts'

type DialogLayout = 'sections' | 'dialog-inset' | 'sheet-inset'

const DialogLayoutContext = createContext<DialogLayout>('sections')
const DialogCloseButtonContext = createContext(false)

export const dialogPanelClasses = {
  panel:
    'flex min-h-0 flex-col overflow-hidden border border-line bg-raised text-ui-md text-fg shadow-lift-lg outline-none',
}

export interface DialogBackdropProps extends PartProps<typeof HeadlessDialog.Backdrop> {
  /** Draws it for a dialog inside another one too. */
  force?: boolean
}

export function DialogBackdrop({ force, className, ...props }: DialogBackdropProps) {
  return (
    <HeadlessDialog.Backdrop
      forceRender={force}
      className={mergeClassNames(
        'fixed inset-0 z-50 bg-overlay backdrop-blur-xs transition-opacity duration-move ease-ui-out data-ending-style:opacity-0 data-starting-style:opacity-0 motion-reduce:duration-hover',
        className,
      )}
      {...props}
    />
  )
}

const closeButtonPlaces = {
  sections: 'end-3 top-[calc(20px+(var(--text-ui-heading--line-height)-var(--spacing-control-sm))/2)]',
  dialog: 'end-2 top-2',
  sheet: 'end-3 top-3',
}

interface DialogCloseButtonProps {
  label: string | undefined
  inset: 'dialog' | 'sheet' | undefined
}

function DialogCloseButton({ label = 'Close', inset }: DialogCloseButtonProps) {
  return (
    <HeadlessDialog.Close
      render={
        <IconButton
          icon={iconRegistry.X}
          label={label}
          variant={inset ? 'plain' : 'ghost'}
          size={inset ? 'compact' : 'sm'}
          className={mergeClassNames('absolute', closeButtonPlaces[inset ?? 'sections'])}
        />
      }
    />
  )
}

interface DialogPanelProps {
  kind: 'dialog' | 'sheet'
  isInset: boolean
  showClose: boolean
  closeLabel: string | undefined
  children: ReactNode
}

/** The inside of a dialog's or a sheet's popup. Its parts follow the layout. */
export function DialogPanel({ kind, isInset, showClose, closeLabel, children }: DialogPanelProps) {
  return (
    <>
      <DialogCloseButtonContext value={showClose}>
        <DialogLayoutContext value={isInset ? `${kind}-inset` : 'sections'}>{children}</DialogLayoutContext>
      </DialogCloseButtonContext>
      {showClose && <DialogCloseButton label={closeLabel} inset={isInset ? kind : undefined} />}
    </>
  )
}

const closeButtonRoom: Record<DialogLayout, string> = {
  sections: 'pe-12',
  'dialog-inset': 'pe-6',
  'sheet-inset': 'pe-12',
}

const headers: Record<DialogLayout, string> = {
  sections: 'gap-1 px-5 pt-5 pb-4',
  'dialog-inset': 'gap-1',
  'sheet-inset': 'gap-0.5 p-4',
}

export function DialogHeader({ className, ...props }: PartProps<'div'>) {
  const layout = use(DialogLayoutContext)
  const closeButton = use(DialogCloseButtonContext)
  return (
    <div
      className={mergeClassNames(
        'flex shrink-0 flex-col',
        headers[layout],
        closeButton && closeButtonRoom[layout],
        className,
      )}
      {...props}
    />
  )
}

export function DialogTitle({ className, ...props }: PartProps<typeof HeadlessDialog.Title>) {
  const layout = use(DialogLayoutContext)
  return (
    <HeadlessDialog.Title
      className={mergeClassNames(
        'text-ui-heading font-medium tracking-[-0.01em] text-balance wrap-anywhere text-fg',
        layout === 'sheet-inset' && 'text-ui-field tracking-normal',
        className,
      )}
      {...props}
    />
  )
}

export function DialogDescription({ className, ...props }: PartProps<typeof HeadlessDialog.Description>) {
  const layout = use(DialogLayoutContext)
  return (
    <HeadlessDialog.Description
      className={mergeClassNames(
        'text-ui-md text-pretty wrap-anywhere text-fg-muted',
        layout !== 'sections' && 'leading-copy [&_a]:underline [&_a]:underline-offset-3 [&_a:hover]:text-fg',
        className,
      )}
      {...props}
    />
  )
}

export interface DialogBodyProps extends PartProps<'div'> {
  padded?: boolean
}

export function DialogBody({ padded = true, className, ...props }: DialogBodyProps) {
  const layout = use(DialogLayoutContext)
  return (
    <div
      className={mergeClassNames(
        // Rows that clip their text would else be squeezed before anything scrolls.
        'relative flex min-h-0 flex-auto flex-col gap-3 overflow-y-auto overscroll-contain *:shrink-0',
        padded && layout === 'sections' && 'px-5 pb-4 first:pt-5',
        className,
      )}
      {...props}
    />
  )
}

const footers: Record<DialogLayout, string> = {
  sections: 'items-center gap-2 border-t border-line px-5 py-3',
  'dialog-inset':
    '-mx-4 -mb-4 flex-col-reverse gap-2 rounded-b-xl border-t border-line bg-selected/50 p-4 sm:flex-row sm:items-center',
  'sheet-inset': 'flex-col gap-2 p-4',
}

export interface DialogFooterProps extends PartProps<'div'> {
  align?: 'end' | 'between'
}

export function DialogFooter({ align = 'end', className, ...props }: DialogFooterProps) {
  const layout = use(DialogLayoutContext)
  return (
    <div
      className={mergeClassNames(
        'mt-auto flex shrink-0',
        footers[layout],
        layout === 'sections' && (align === 'between' ? 'justify-between' : 'justify-end'),
        layout === 'dialog-inset' && (align === 'between' ? 'sm:justify-between' : 'sm:justify-end'),
        className,
      )}
      {...props}
    />
  )
}
