import type { ToolActivityPart } from '#shared/records/message-part.ts'
import { appToolDetail, capitalizeFirst, repeatedPhrase, toolWording } from './tool-wording.ts'

type Tools = readonly ToolActivityPart[]

function finishedLabels(tools: Tools): (readonly [label: string, count: number])[] {
  const counts = new Map<string, number>()
  for (const { label, status } of tools) {
    if (status === 'completed' || status === 'failed') counts.set(label, (counts.get(label) ?? 0) + 1)
  }
  return [...counts].sort(([, first], [, second]) => second - first)
}

/** A group of tool calls in one line, such as "Read 9 files, ran 4 commands, and 2 more". */
export function summarizeTools(tools: Tools): string {
  const running = tools.findLast(({ status }) => status === 'running')
  const unknown = tools.filter(({ status }) => status === 'unknown').length
  const labels = finishedLabels(tools)
  const named = labels.slice(0, running ? 1 : 2)
  const [only] = tools
  const detail = tools.length === 1 && !running && unknown === 0 && only && (appToolDetail(only) ?? only.detail)

  let text = named
    .map(([label, count]) => {
      const wording = toolWording(label)
      const phrase = count === 1 ? wording.one : repeatedPhrase(wording, count)
      return detail && wording.named ? `${phrase}: ${detail}` : phrase
    })
    .join(', ')
  const more = labels.length - named.length
  if (more > 0) text += `${named.length > 1 ? ',' : ''} and ${more} more`
  if (unknown > 0) text += `${text && ', '}${unknown} tool outcome${unknown === 1 ? '' : 's'} unconfirmed`
  if (running) text += `${text && ', '}${toolWording(running.label).now}…`
  return capitalizeFirst(text)
}
