import type { Clock } from '#shared/clock.ts'
import { type ChangedRange, changedRange, keepIfSame, replaceRange } from './lists.ts'
import { createTextReveal } from './text-reveal.ts'
import type { PresentedMessage } from './types.ts'

type Rows = readonly PresentedMessage[]

export interface MessageReveal {
  /**
   * The rows with what is visible of their texts for now. `changed` says where they differ from those of the last call,
   * where the caller knows it.
   */
  present(messages: Rows, changed?: ChangedRange | null): Rows
  resume(): void
  dispose(): void
}

const textKey = (messageId: string, partId?: string): string =>
  JSON.stringify(partId === undefined ? [messageId] : [messageId, partId])

/** Applies the text reveal to the assistant's rows. Only rows with new text are made anew. */
export function revealMessages(clock: Clock, publish: (messages: Rows) => void, animate: () => boolean): MessageReveal {
  let source: Rows = []
  let presented: Rows = []
  const keysOf = new Map<string, readonly string[]>()
  const keysIn = (rows: Rows): ReadonlySet<string> => new Set(rows.flatMap(({ id }) => keysOf.get(id) ?? []))

  const onTick = (stepped: readonly string[]): void => {
    const ids = new Set(stepped.map((key) => (JSON.parse(key) as [string])[0]))
    const rows = [...presented]
    for (const id of ids) {
      const index = source.findLastIndex((message) => message.id === id)
      if (index >= 0) rows[index] = presentOne(source[index]!)
    }
    presented = rows
    publish(presented)
  }
  const reveal = createTextReveal(clock, onTick, animate)

  /** The row as it was while no more of it is visible: new text alone changes nothing yet. */
  const presentOne = (message: PresentedMessage, earlier?: PresentedMessage): PresentedMessage => {
    if (message.role !== 'assistant') return message
    const messageKey = textKey(message.id)
    const isRevealed = message.revealText === true
    const isNew = !reveal.has(messageKey)
    const text = reveal.text(messageKey, message.text, isRevealed)
    const texts = message.parts?.filter((part) => part.type === 'text') ?? []
    const sharesKey = texts.length === 1 && texts[0]!.text === message.text
    const keys = [messageKey]
    let isWhole = text === message.text
    const parts = message.parts?.map((part) => {
      if (part.type !== 'text') return part
      const key = sharesKey ? messageKey : textKey(message.id, part.id)
      keys.push(key)
      const visible = reveal.text(key, part.text, isRevealed && isNew)
      if (visible === part.text) return part
      isWhole = false
      return { ...part, text: visible }
    })
    keysOf.set(message.id, keys)
    if (isWhole) return message
    // The answer may be complete while its last words still appear: until then its formatting is half open.
    return keepIfSame(earlier, { ...message, text, streaming: true, ...(parts && { parts }) })
  }

  const forgetTexts = (): void => {
    const remaining = new Set(source.map(({ id }) => id))
    for (const id of keysOf.keys()) if (!remaining.has(id)) keysOf.delete(id)
    reveal.retain(new Set([...keysOf.values()].flat()))
  }

  return {
    present(messages, changed) {
      if (messages === source) return presented
      const range = changed ?? changedRange(source, messages)
      const { start, endBefore, endAfter } = range
      const shown = presented.slice(start, endBefore)
      const keysBefore = keysIn(shown)
      const entered = messages.slice(start, endAfter).map((message, index) => presentOne(message, shown[index]))
      source = messages
      if (!keysBefore.isSubsetOf(keysIn(entered))) forgetTexts()
      if (reveal.isWhole()) presented = messages
      else if (shown.length !== entered.length || shown.some((row, index) => row !== entered[index]))
        presented = replaceRange(presented, range, entered)
      return presented
    },
    resume: () => reveal.resume(),
    dispose() {
      reveal.dispose()
      presented = source
    },
  }
}
