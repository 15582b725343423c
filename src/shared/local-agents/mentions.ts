export interface Mention {
  readonly slug: string
  readonly start: number
  readonly end: number
}

export interface LocalAgentMention extends Mention {
  readonly agentId: string
  /** Past the blank that goes with the mention. */
  readonly after: number
}

const localMentionPattern = /(?<!\S)@(local-([\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}))(?!\S)[ \t]?/g

/** Somebody whose caret stands in a mention, or at its end, may still be writing it. */
export const isBeingWritten = ({ start, end }: Mention, caret: number | undefined): boolean =>
  caret !== undefined && start < caret && caret <= end

export function localAgentSlug(id: string): string {
  return `local-${id}`
}

export function findLocalAgentMentions(text: string, caret?: number): LocalAgentMention[] {
  return Array.from(text.matchAll(localMentionPattern), ({ index, 0: { length }, 1: slug, 2: agentId }) => ({
    slug: slug!,
    agentId: agentId!,
    start: index,
    end: index + 1 + slug!.length,
    after: index + length,
  })).filter((mention) => !isBeingWritten(mention, caret))
}

/** To whom a message goes, and the message without their names. */
export function splitLocalAgentMentions(text: string): { recipients: string[]; message: string } {
  const mentions = findLocalAgentMentions(text)
  let message = ''
  let from = 0
  for (const { start, after } of mentions) {
    message += text.slice(from, start)
    from = after
  }
  return { recipients: [...new Set(mentions.map(({ agentId }) => agentId))], message: message + text.slice(from) }
}
