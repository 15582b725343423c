import type { KeyboardEvent } from 'react'

export type PasteEvent = Pick<ClipboardEvent, 'clipboardData' | 'preventDefault' | 'defaultPrevented'>

export function pastedFiles({ clipboardData }: Pick<PasteEvent, 'clipboardData'>): File[] {
  // Office programs add a picture of the text that was copied.
  const isFormattedText = ['text/html', 'text/plain'].every((type) => clipboardData?.getData(type).trim())
  return isFormattedText ? [] : [...(clipboardData?.files ?? [])]
}

/** What the composer asks of its text field, whichever that is. */
export interface ComposerFieldProps {
  readonly value: string
  readonly disabled: boolean
  readonly placeholder: string
  readonly 'aria-label': string
  readonly 'aria-describedby'?: string | undefined
  readonly onKeyDown: (event: KeyboardEvent<HTMLElement>) => void
  /** Prevents the default when it takes the paste for itself. */
  readonly onPaste: (event: PasteEvent) => void
}

/** What is selected of a text. */
export type TextRange = readonly [start: number, end: number]

/** The line grows with the text and then scrolls, fading out under the upper edge. */
export const fieldClasses =
  'mask-[linear-gradient(transparent,black_8px)] block max-h-[min(40dvh,280px)] min-h-9 w-full overflow-y-auto overscroll-contain px-3.5 pt-2 pb-1 text-ui-body wrap-anywhere whitespace-pre-wrap text-fg caret-focus-input outline-none'
