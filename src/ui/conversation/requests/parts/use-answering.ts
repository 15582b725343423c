import { type RefObject, useLayoutEffect, useRef, useState } from 'react'
import type { RequestCardProps } from './card-props.ts'

/** A press that was meant for what stood here before does not count for what stands here now. */
const readingMs = 400

export interface Answering {
  readonly card: RefObject<HTMLElement | null>
  /** Runs what a control of the card does, and keeps the focus in the card when that control is gone afterwards. */
  run(action: () => unknown): void
  /** The same button now means something else, so that a double click must not press it. */
  letRead(): void
  /** The agent has changed what it asks, and the person has not gone on since. */
  readonly hasChanged: boolean
  /** The person goes on. */
  goOn(): void
}

/**
 * What all cards share about being answered. `onChange` runs when the agent asks something else than before, while the
 * card renders; it says whether the person should know.
 */
export function useAnswering<Payload extends object>(
  {
    interaction,
    standing,
    actions,
  }: Pick<RequestCardProps, 'standing' | 'actions'> & {
    /** Null until it has been read. */
    interaction: { readonly payload: Payload } | null
  },
  onChange: (before: Payload) => boolean = () => true,
): Answering {
  const payload = interaction?.payload ?? null
  const card = useRef<HTMLElement>(null)
  const changedAt = useRef(-Infinity)
  const shown = useRef(payload)
  const [seen, setSeen] = useState(payload)
  const [hasChanged, setHasChanged] = useState(false)
  if (seen !== payload) {
    setSeen(payload)
    if (seen && onChange(seen) && standing.isAsking) setHasChanged(true)
  }
  useLayoutEffect(() => {
    if (shown.current && shown.current !== payload) changedAt.current = performance.now()
    shown.current = payload
  }, [payload])

  const run = async (action: () => unknown) => {
    if (performance.now() - changedAt.current < readingMs) return
    const hadFocus = card.current?.contains(document.activeElement)
    setHasChanged(false)
    await action()
    if (hadFocus) setTimeout(() => keepFocus(card.current))
  }

  return {
    card,
    run: (action) => void run(action),
    letRead() {
      changedAt.current = performance.now()
    },
    hasChanged: hasChanged && standing.isAsking,
    goOn() {
      setHasChanged(false)
      actions.dismissError()
    },
  }
}

/** Leaves the focus alone when the person has moved it elsewhere meanwhile. */
function keepFocus(card: HTMLElement | null): void {
  const { activeElement } = document
  if (!card || (activeElement !== document.body && !card.contains(activeElement))) return
  const outcome =
    card.querySelector<HTMLElement>('.card-result') ?? card.querySelector<HTMLElement>('.card-status-line')
  outcome?.focus({ preventScroll: true })
}

/** The person must press again, or mend something first: what the card says about it is the next thing to read. */
export function focusStatus(card: HTMLElement | null): void {
  card?.querySelector<HTMLElement>('.card-status-line')?.focus({ preventScroll: true })
}

/** The first thing inside that can be picked. */
export function focusFirstPick(place: HTMLElement | null): void {
  const pick =
    place?.querySelector<HTMLElement>('[role=radio], [role=checkbox]') ??
    // Where nothing is listed, a button leads to the choice.
    place?.querySelector<HTMLElement>('[role=combobox], button')
  pick?.focus()
}
