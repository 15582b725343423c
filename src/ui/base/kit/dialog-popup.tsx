import { Dialog as HeadlessDialog } from '@base-ui/react/dialog'
import { type RefObject, useImperativeHandle, useLayoutEffect, useRef } from 'react'
import type { PartProps } from './core/part-props.ts'

export type DialogPopupProps = Omit<PartProps<typeof HeadlessDialog.Popup>, 'render' | 'finalFocus'>

/**
 * The popup of dialogs and sheets. It moves the focus at once: in as it opens, around its ends, and back as it begins
 * to close. The library waits for the next frame or the end of the motion, and the keys pressed meanwhile would go
 * astray: behind the dialog, or into one that is fading out.
 */
export function DialogPopup({ initialFocus = true, onBlur, ref, ...props }: DialogPopupProps) {
  const popup = useRef<HTMLDivElement>(null)
  const giveBack = useRef<(() => void) | null>(null)
  useImperativeHandle(ref, () => popup.current as HTMLDivElement, [])
  return (
    <HeadlessDialog.Popup
      ref={popup}
      initialFocus={(openedBy) => {
        const wish = typeof initialFocus === 'function' ? initialFocus(openedBy) : initialFocus
        const target = wish && typeof wish === 'object' && 'current' in wish ? wish.current : wish
        if (!popup.current || popup.current.contains(document.activeElement)) return false
        giveBack.current = rememberFocus()
        if (target instanceof HTMLElement) target.focus()
        else if (target === true && openedBy === 'touch') popup.current.focus()
        else if (target === true || target === null) focusEnd(popup.current, 'first')
        return false
      }}
      onBlur={(event) => {
        onBlur?.(event)
        const next = event.relatedTarget
        if (!popup.current || !next) return
        // The library's guards stand around the popup.
        if (next === popup.current.nextElementSibling) focusEnd(popup.current, 'first')
        if (next === popup.current.previousElementSibling) focusEnd(popup.current, 'last')
      }}
      render={(element, { open }) => (
        <>
          <div {...element} data-modal />
          <FocusReturn {...{ open, popup, giveBack }} />
        </>
      )}
      {...props}
    />
  )
}

interface FocusReturnProps {
  open: boolean
  popup: RefObject<HTMLElement | null>
  giveBack: RefObject<(() => void) | null>
}

function FocusReturn({ open, popup, giveBack }: FocusReturnProps) {
  useLayoutEffect(() => {
    if (open) return
    const focused = document.activeElement
    // A press beside the dialog has left the focus nowhere. What else has it by now, keeps it.
    if (focused === document.body || popup.current?.contains(focused)) giveBack.current?.()
    // What opened the dialog may be gone, and a key would press a button again that fades out.
    if (popup.current?.contains(document.activeElement)) (document.activeElement as HTMLElement).blur()
  }, [open, popup, giveBack])
  return null
}

/** Returns what gives the focus back to where it is now, and the caret of an editor to its place in the text. */
function rememberFocus() {
  const focused = document.activeElement
  const menu = focused?.closest('[role="menu"]')
  // A menu goes when it has opened a dialog. The button that it is named after stays.
  const element = menu ? document.getElementById(menu.getAttribute('aria-labelledby') ?? '') : focused
  const selection = getSelection()
  const range = selection?.rangeCount ? selection.getRangeAt(0).cloneRange() : null
  return () => {
    if (!(element instanceof HTMLElement)) return
    element.focus({ preventScroll: true })
    if (!range || !element.isContentEditable || !element.contains(range.commonAncestorContainer)) return
    selection?.removeAllRanges()
    selection?.addRange(range)
  }
}

function focusEnd(popup: HTMLElement, end: 'first' | 'last') {
  const elements = [...popup.querySelectorAll<HTMLElement>('*')].filter(({ tabIndex }) => tabIndex >= 0)
  if (end === 'last') elements.reverse()
  // What is disabled or hidden does not take the focus.
  const taken = elements.some((element) => {
    element.focus()
    return document.activeElement === element
  })
  if (!taken) popup.focus()
}
