import { isBeingWritten, type Mention } from '#shared/local-agents/mentions.ts'
import { mentionStart } from './mention-start.ts'

const mentionPattern = new RegExp(String.raw`${mentionStart}([\p{L}\p{M}\p{N}_-]+)`, 'gu')

export function findMentions(text: string, caret?: number): Mention[] {
  return Array.from(text.matchAll(mentionPattern), ({ index, 0: { length }, 1: slug }) => ({
    slug: slug!,
    start: index,
    end: index + length,
  })).filter((mention) => !isBeingWritten(mention, caret))
}

/** Text beside a chip keeps a blank between them, else the text of both would run into one word. */
export function padInsertion(
  text: string,
  afterChip: boolean,
  beforeChip: boolean,
  local: boolean,
): { text: string; leading: number } {
  const leading = afterChip && (local ? /^\S/ : /^[\p{L}\p{N}_@-]/u).test(text) ? 1 : 0
  const trailing = beforeChip && /\S$/.test(text) ? ' ' : ''
  return { text: (leading ? ' ' : '') + text + trailing, leading }
}

/**
 * Tells the owner's late echoes of what was typed here from texts that really come from outside. An echo must not
 * overwrite what has been typed since.
 */
export function createEchoGuard(initial: string) {
  let lastEdit = initial
  let lastReceived = initial
  let pending: string[] = []
  return {
    /** Whether the text is an edit that the owner has to hear of. */
    edited(text: string): boolean {
      if (text === lastEdit) return false
      lastEdit = text
      pending.push(text)
      return true
    },
    /** Whether the owner's text replaces the one that is shown. */
    received(text: string): boolean {
      if (text === lastReceived) return false
      lastReceived = text
      const echo = pending.indexOf(text)
      if (echo >= 0) {
        pending = pending.slice(echo + 1)
        return false
      }
      pending = []
      lastEdit = text
      return true
    },
  }
}

export type EchoGuard = ReturnType<typeof createEchoGuard>
