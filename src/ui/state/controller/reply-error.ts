import { errorText, TavApiError } from '#shared/api-error.ts'
import { isObject } from '#shared/checks.ts'
import { accessLost } from './refresh-rules.ts'

export interface ReplyError {
  readonly message: string
  readonly retry: boolean
}

export const draftsLost =
  'Quillmar’s files on this computer were damaged. Something you had written but not sent may be lost.'

export const threadDeleted = 'This thread was deleted. What you had written to it is here now.'
export const messageReturned = 'A thread was deleted before your message to it arrived. The message is here now.'

/** Nothing is left to try again. */
const finalNews: ReadonlySet<string> = new Set([accessLost, draftsLost, threadDeleted, messageReturned])

/** Said of a link that was followed. Reading the open conversation anew would not help. */
const foreignLink = /^This (?:link|conversation) belongs to another organization\./
const limitNotice =
  /^(?:(?:Claude|ChatGPT|Grok|Your provider)’s limit has been reached|(?:Claude|ChatGPT|Grok|The AI service) reached its rate or usage limit)\./
/** `fetch failed` and `terminated` are what the core's own requests say. */
const networkSign =
  /^terminated$|fetch failed|time ?out|timed ?out|aborted|failed to fetch|load failed|network|econn|enotfound|eai_again|socket hang up|could not reconnect|(?:service|temporarily|connection|connection is) unavailable|\b50[234]\b/i
const sentence = /^[A-Z][^{}[\]<>]*[.!?…]$/
/** A stack frame, the name of an exception, two words joined by colons, a name in snake case. */
const technical = /\bat \S+ ?\(|\w+Error\b|\w::\w|\b[a-z]+_[a-z]+_[a-z]+/

const cleaned = (text: string): string =>
  text
    .replace(/^Error invoking remote method '[^']*':\s*/i, '')
    .replace(/^(?:[A-Z]\w*)?Error: /, '')
    .trim()

const tooLarge = 'This message is too large to send. Shorten it, or send fewer files.'

/** Why the service refuses a request, as the sentence that `describeReplyError` lets through; else what `errorText` gives. */
export function refusalText(error: unknown, fallback: string): string {
  const text = errorText(error, fallback)
  if (!(error instanceof TavApiError) || error.status < 400 || error.status > 499) return text
  // Often a proxy on the way says so, in words of its own.
  if (error.status === 413) return tooLarge
  const hasReason = error.errors !== null || (isObject(error.body) && typeof error.body.error === 'string')
  return !hasReason || /[.!?…]$/.test(text) ? text : `${text}.`
}

/** What a person reads of a failure, and whether it helps to try again. */
export function describeReplyError(text: string): ReplyError {
  const message = cleaned(text)
  if (finalNews.has(message) || foreignLink.test(message) || limitNotice.test(message)) return { message, retry: false }
  if (message.startsWith('The agent stopped reporting this run')) {
    return { message: 'This reply stopped updating. Send another message to carry on.', retry: true }
  }
  if (networkSign.test(message)) return { message: 'Can’t reach your agent right now.', retry: true }
  if (message.length <= 160 && sentence.test(message) && !technical.test(message)) return { message, retry: true }
  return { message: 'Something went wrong with this conversation.', retry: true }
}
