import { Tooltip as HeadlessTooltip } from '@base-ui/react/tooltip'
import { createContext, use, useCallback, useRef, type ReactElement, type ReactNode } from 'react'
import { mergeClassNames } from './core/merge-class-names.ts'
import type { PartProps } from './core/part-props.ts'
import { PopupLayer, type PopupContainer, type PopupPlacement } from './core/popup-layer.tsx'

export const TooltipTrigger = HeadlessTooltip.Trigger
export const createTooltipHandle = HeadlessTooltip.createHandle

const CloseContext = createContext(() => {})

/** With a shared handle, one tooltip serves many triggers, each of which hands over a payload. */
export function TooltipRoot<Payload>(props: Omit<HeadlessTooltip.Root.Props<Payload>, 'actionsRef'>) {
  const actions = useRef<HeadlessTooltip.Root.Actions>(null)
  const close = useCallback(() => actions.current?.close(), [])
  return (
    <CloseContext value={close}>
      <HeadlessTooltip.Root actionsRef={actions} {...props} />
    </CloseContext>
  )
}

/**
 * Gives Escape to an open tooltip before anything else. The pointer opened it, so the keyboard is elsewhere: without
 * this, the dialog or menu that has the keyboard would close under the tooltip.
 */
function useEscapeFirst() {
  const close = use(CloseContext)
  return useCallback(
    (popup: HTMLElement | null) => {
      if (!popup) return
      const onKeyDown = (event: KeyboardEvent) => {
        if (event.key !== 'Escape' || !popup.hasAttribute('data-open')) return
        event.stopPropagation()
        close()
      }
      document.addEventListener('keydown', onKeyDown, true)
      return () => document.removeEventListener('keydown', onKeyDown, true)
    },
    [close],
  )
}

export interface TooltipPopupProps extends Omit<PartProps<typeof HeadlessTooltip.Popup>, 'ref'>, PopupPlacement {
  container?: PopupContainer
}

export function TooltipPopup({
  side = 'top',
  align = 'center',
  sideOffset = 6,
  alignOffset,
  collisionPadding = 8,
  collisionAvoidance,
  anchor,
  container,
  className,
  ...props
}: TooltipPopupProps) {
  const takeEscapeFirst = useEscapeFirst()
  return (
    <PopupLayer
      parts={HeadlessTooltip}
      container={container}
      {...{ side, align, sideOffset, alignOffset, collisionPadding, collisionAvoidance, anchor }}
    >
      <HeadlessTooltip.Popup
        ref={takeEscapeFirst}
        className={mergeClassNames(
          'flex max-w-[32ch] origin-(--transform-origin) items-center gap-2 rounded-md border border-line bg-raised px-2 py-1 text-ui-sm font-medium text-fg shadow-lift-md transition-[opacity,scale] duration-hover ease-ui-out outline-none data-ending-style:scale-96 data-ending-style:opacity-0 data-instant:duration-0 data-starting-style:scale-96 data-starting-style:opacity-0 motion-reduce:transition-none',
          className,
        )}
        {...props}
      />
    </PopupLayer>
  )
}

export interface TooltipProps extends Pick<TooltipPopupProps, 'side' | 'align' | 'className'> {
  content: ReactNode
  shortcut?: string
  /** The trigger. It must accept an element reference and properties. */
  children: ReactElement
  /** How long the pointer rests before the tooltip opens, in ms. */
  delay?: number
  open?: boolean
  defaultOpen?: boolean
  onOpenChange?: (open: boolean) => void
  disabled?: boolean
}

export function Tooltip({
  content,
  shortcut,
  children,
  side,
  align,
  delay,
  open,
  defaultOpen,
  onOpenChange,
  disabled,
  className,
}: TooltipProps) {
  return (
    <TooltipRoot
      open={open}
      defaultOpen={defaultOpen}
      onOpenChange={(next) => onOpenChange?.(next)}
      disabled={disabled}
    >
      <TooltipTrigger delay={delay} render={children} />
      <TooltipPopup side={side} align={align} className={className}>
        <span className="min-w-0 wrap-anywhere">{content}</span>
        {shortcut && <kbd className="shrink-0 font-mono text-ui-xs text-fg-muted">{shortcut}</kbd>}
      </TooltipPopup>
    </TooltipRoot>
  )
}
