import { Dialog as HeadlessDialog } from '@base-ui/react/dialog'
import { type RefObject, useEffect, useImperativeHandle, useLayoutEffect, useRef, useState } from 'react'
import { focusPlace } from './core/focus-place.ts'
import type { PartProps } from './core/part-props.ts'

export type DialogPopupProps = Omit<PartProps<typeof HeadlessDialog.Popup>, 'render' | 'finalFocus'>

/**
 * The popup of dialogs and sheets. It moves the focus at once: in as it opens, around its ends, and back as it begins
 * to close. The library waits for the next frame or the end of the motion, and the keys pressed meanwhile would go
 * astray: behind the dialog, or into one that is fading out.
 */
export function DialogPopup({ initialFocus = true, onBlur, ref, ...props }: DialogPopupProps) {
  const popup = useRef<HTMLDivElement>(null)
  useImperativeHandle(ref, () => popup.current as HTMLDivElement, [])
  return (
    <HeadlessDialog.Popup
      ref={popup}
      initialFocus={(openedBy) => {
        const wish = typeof initialFocus === 'function' ? initialFocus(openedBy) : initialFocus
        const target = wish && typeof wish === 'object' && 'current' in wish ? wish.current : wish
        if (!popup.current || popup.current.contains(document.activeElement)) return false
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
          {/* First, so that it still finds the popup when all of it goes at once. */}
          <FocusReturn {...{ open, popup }} />
          <div {...element} data-modal />
        </>
      )}
      {...props}
    />
  )
}

interface FocusReturnProps {
  open: boolean
  popup: RefObject<HTMLElement | null>
}

function FocusReturn({ open, popup }: FocusReturnProps) {
  // Before the popup is on the page: a field with `autoFocus` takes the focus as it gets there.
  const [giveBack, setGiveBack] = useState(rememberFocus)
  const [wasOpen, setWasOpen] = useState(open)
  if (wasOpen !== open) {
    setWasOpen(open)
    if (open) setGiveBack(rememberFocus)
  }
  useLayoutEffect(() => {
    const hasLostFocus = () => document.activeElement === document.body
    const hasFocus = () => popup.current?.contains(document.activeElement) ?? false
    if (open) {
      return () => {
        // With a row that was removed, for example, goes the dialog that asked about it.
        if (!hasLostFocus() && !hasFocus()) return
        // By then it is known what else has gone.
        queueMicrotask(() => hasLostFocus() && giveBack())
      }
    }
    // A press beside the dialog has left the focus nowhere. What else has it by now, keeps it.
    if (hasLostFocus() || hasFocus()) giveBack()
    // What opened the dialog may be gone, and a key would press a button again that fades out.
    if (hasFocus()) (document.activeElement as HTMLElement).blur()
  }, [open, popup, giveBack])
  useEffect(() => (open ? keepTabInside(popup) : undefined), [open, popup])
  return null
}

/**
 * With the focus nowhere, Tab goes on from where it was last. When that was beside the popup, the browser would reach
 * what a modal dialog hides.
 */
function keepTabInside(popup: RefObject<HTMLElement | null>) {
  const end = new AbortController()
  const isHidden = (element: Element) => element.closest('[aria-hidden="true"]') !== null
  const onKeyDown = ({ key, shiftKey }: KeyboardEvent) => {
    if (key !== 'Tab' || document.activeElement !== document.body) return
    const onArrival = (event: FocusEvent) => {
      const reached = event.target as Element
      if (!popup.current || popup.current.contains(reached) || isHidden(popup.current) || !isHidden(reached)) return
      event.stopPropagation()
      focusEnd(popup.current, shiftKey ? 'last' : 'first')
    }
    document.addEventListener('focusin', onArrival, { capture: true, once: true, signal: end.signal })
  }
  document.addEventListener('keydown', onKeyDown, { signal: end.signal })
  return () => end.abort()
}

/** Returns what gives the focus back to where it is now, and the caret of an editor to its place in the text. */
function rememberFocus() {
  const focused = document.activeElement
  const menu = focused?.closest('[role="menu"]')
  // A menu goes when it has opened a dialog. The button that it is named after stays.
  const element = menu ? document.getElementById(menu.getAttribute('aria-labelledby') ?? '') : focused
  const around = ancestorsOf(element)
  const selection = getSelection()
  const range = selection?.rangeCount ? selection.getRangeAt(0).cloneRange() : null
  return () => {
    if (!(element instanceof HTMLElement)) return
    element.focus({ preventScroll: true })
    if (document.activeElement !== element) {
      // It has gone or rests. The next Tab goes on from there.
      const place = around.find((ancestor) => ancestor.isConnected)
      if (place) focusPlace(place)
      return
    }
    if (!range || !element.isContentEditable || !element.contains(range.commonAncestorContainer)) return
    selection?.removeAllRanges()
    selection?.addRange(range)
  }
}

function ancestorsOf(element: Element | null): HTMLElement[] {
  const parent = element?.parentElement
  return parent && parent !== document.body ? [parent, ...ancestorsOf(parent)] : []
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
