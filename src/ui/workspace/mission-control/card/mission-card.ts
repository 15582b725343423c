import { isBlank, isHttpsUrl, isObject } from '#shared/checks.ts'

export interface CardCheck {
  readonly state: string
  readonly label: string
}

/** What the service says about the state of a conversation, as short as it gets. */
export interface MissionCard {
  readonly type: string
  readonly text: string
  readonly actions: readonly string[]
  readonly checks: readonly CardCheck[]
  /** As Markdown, which fetches files of the library. */
  readonly image: string | null
  readonly link: { readonly label: string; readonly url: string } | null
}

const textOf = (value: unknown): string => (typeof value === 'string' ? value : '')
const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value.slice(0, 50) : [])

/** A pull request or a commit: nothing else is worth a link here. */
function linkOf(value: unknown): MissionCard['link'] {
  if (!isObject(value) || !isHttpsUrl(value.url)) return null
  const { url } = value
  const isWork = /^https:\/\/github\.com\/[\w.-]+\/[\w.-]+\/(?:pull\/\d+|commit\/[\da-f]+)$/.test(url)
  return isWork ? { url, label: textOf(value.label).trim() || url.slice('https://github.com/'.length) } : null
}

function imageOf(value: unknown): string | null {
  if (!isObject(value) || typeof value.url !== 'string' || !/^(?:\/|https:\/\/)[^\s<>\\]+$/.test(value.url)) return null
  const label = textOf(value.label).replaceAll(/[[\]\\\r\n]/g, '')
  return `![${label}](<${value.url}>)`
}

/** Null while the service is still writing the card, and for an answer that is none. */
export function readMissionCard(answer: unknown): MissionCard | null {
  if (!isObject(answer) || answer.status === 'pending' || !isObject(answer.card)) return null
  const { type, text, actions, checks, image, link } = answer.card
  if (typeof type !== 'string') return null
  return {
    type,
    text: textOf(text),
    actions:
      type === 'checklist'
        ? listOf(actions)
            .map(textOf)
            .filter((action) => !isBlank(action))
        : [],
    checks:
      type === 'status'
        ? listOf(checks).flatMap((check) =>
            isObject(check) && typeof check.label === 'string'
              ? [{ label: check.label, state: textOf(check.state) }]
              : [],
          )
        : [],
    image: type === 'image' ? imageOf(image) : null,
    link: linkOf(link),
  }
}
