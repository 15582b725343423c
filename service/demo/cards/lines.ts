import { asks, type Line, type NewPart } from '../build.ts'
import { chartLines } from './charts.ts'
import { recordLines } from './records.ts'
import { releaseLines } from './release.ts'
import { stateLines } from './states.ts'

/** One conversation with a card of every kind, in every form and state. */
export const cardLines = (): Line[] => [
  asks('What did Tuesday’s release do to phones?'),
  ...chartLines,
  asks('Where do they leave, and why?'),
  ...releaseLines,
  asks('Who is affected, and who works on it?'),
  ...recordLines,
  asks('Anything else before I go to lunch?'),
  ...stateLines,
]

/** One text with its card. A kind that the message names, such as "funnel", is granted. */
export function cardReply(asked: string): readonly NewPart[] {
  const replies = [...chartLines, ...releaseLines, ...recordLines].map(({ parts = [] }) => parts)
  const wanted = replies.filter((parts) => parts.some(({ kind }) => asked.toLowerCase().includes(String(kind))))
  const choice = wanted.length > 0 ? wanted : replies
  return choice[asked.length % choice.length]!
}
