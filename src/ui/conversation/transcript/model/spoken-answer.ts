import { isBlank } from '#shared/checks.ts'
import type { MessagePart } from '#shared/records/message-part.ts'
import type { PresentedMessage } from '#ui/state/conversation/types.ts'
import { partsOf } from './rows.ts'

const longestBeginning = 200

/** Long enough for the beginning, whatever marks it is full of. */
const longestRead = 4000

const textOf = (part: MessagePart): string => (part.type === 'text' ? part.text : 'summary' in part ? part.summary : '')

/** The words of a formatted text, without the marks that a voice would spell out. */
function wordsOf(markdown: string): string {
  return markdown
    .slice(0, longestRead)
    .replaceAll(/^[ \t]*(`{3,}|~{3,}).*\n[^]*?(?:^[ \t]*\1.*$|$(?![^]))/gm, ' ')
    .replaceAll(/!?\[([^[\]]*)\]\([^()\s]*\)/g, '$1')
    .replaceAll(/^[ \t]*(?:#{1,6}|>|[-*+])[ \t]+/gm, '')
    .replaceAll(/^[ \t|:-]+$/gm, '')
    .replaceAll(/\*+|~~|`+|\|/g, ' ')
    .replaceAll(/\s+([.,:;!?…]|$)/g, '$1')
    .replaceAll(/\s+/g, ' ')
    .trim()
}

function beginningOf(words: string): string {
  if (words.length <= longestBeginning) return words
  const cut = words.slice(0, longestBeginning + 1)
  return `${cut.slice(0, Math.max(cut.lastIndexOf(' '), longestBeginning / 2)).trimEnd()}…`
}

/**
 * What those who listen hear of an answer when it is there: a question whole, of a reply its beginning. `notice` tells
 * what went wrong.
 */
export function spokenAnswer(name: string, message: PresentedMessage, notice?: string): string {
  const parts = partsOf(message)
  const request = parts.findLast((part) => part.type === 'interaction')
  if (request && !isBlank(request.summary)) return `${name} asks: ${wordsOf(request.summary)}`
  // What was said between two steps of the work is over.
  const lastStep = parts.findLastIndex(({ type }) => type === 'tool_activity')
  const said = parts.slice(lastStep + 1).map(textOf)
  const words = wordsOf([notice, ...said].join('\n\n'))
  return words ? `${name}: ${beginningOf(words)}` : `${name} is done.`
}
