import type { Clock } from '#shared/clock.ts'
import { changedRange, replaceRange } from './lists.ts'
import { createTextReveal } from './text-reveal.ts'
import type { PresentedMessage } from './types.ts'

type Rows = readonly PresentedMessage[]

export interface MessageReveal {
  /**
   * The rows with what is visible of their texts for now. `changed` names the positions of the only rows that differ
   * from those of the last call, where the caller knows them.
   */
  present(messages: Rows, changed?: readonly number[]): Rows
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

  const onTick = (stepped: readonly string[]): void => {
    const ids = new Set(stepped.map((key) => (JSON.parse(key) as [string])[0]))
    for (const id of ids) {
      const index = source.findLastIndex((message) => message.id === id)
      if (index >= 0) presented = presented.with(index, presentOne(source[index]!))
    }
    publish(presented)
  }
  const reveal = createTextReveal(clock, onTick, animate)

  const presentOne = (message: PresentedMessage): PresentedMessage => {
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
    return isWhole ? message : { ...message, text, ...(parts && { parts }) }
  }

  const presentRange = (messages: Rows): Rows => {
    const range = changedRange(source, messages)
    const { start, endBefore, endAfter } = range
    if (start === endBefore && start === endAfter) return presented
    const left = source.slice(start, endBefore)
    const entered = messages.slice(start, endAfter)
    const keysBefore = new Set(left.flatMap(({ id }) => keysOf.get(id) ?? []))
    const next = replaceRange(presented, range, entered.map(presentOne))
    const keysAfter = new Set(entered.flatMap(({ id }) => keysOf.get(id) ?? []))
    if (!keysBefore.isSubsetOf(keysAfter)) {
      const remaining = new Set(messages.map(({ id }) => id))
      for (const id of keysOf.keys()) if (!remaining.has(id)) keysOf.delete(id)
      reveal.retain(new Set([...keysOf.values()].flat()))
    }
    return next
  }

  return {
    present(messages, changed) {
      if (changed && source.length === messages.length) {
        for (const index of changed) presented = presented.with(index, presentOne(messages[index]!))
      } else presented = presentRange(messages)
      source = messages
      return presented
    },
    resume: () => reveal.resume(),
    dispose() {
      reveal.dispose()
      // Every text is whole now, so no row may be reused.
      source = []
      presented = []
    },
  }
}
