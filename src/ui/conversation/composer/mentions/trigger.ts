import { localAgentSlug } from '#shared/local-agents/mentions.ts'
import type { ComposerSuggestion } from '#ui/state/api/clients/inputs.ts'
import { mentionStart, unparted } from './mention-start.ts'

export type TriggerPrefix = '@' | '/' | '$'

export interface MentionTrigger {
  readonly prefix: TriggerPrefix
  /** In lower case. */
  readonly query: string
  readonly start: number
  /** Past the caret where the token goes on behind it. */
  readonly end: number
}

export interface TriggerRules {
  readonly allowSlashNamespaces: boolean
  readonly codex: boolean
}

/** An agent of this computer, as another one can mention it. */
export interface LocalMentionAgent {
  readonly id: string
  readonly name: string
  readonly folder: string
}

const plainToken = /^[\p{L}\p{M}\p{N}_-]*/u
const namespaceToken = /^[\p{L}\p{M}\p{N}_.:/-]*/u
const skillToken = /^[\p{L}\p{M}\p{N}_:-]*/u

function tokenPattern(prefix: string | undefined, { allowSlashNamespaces, codex }: TriggerRules): RegExp | null {
  if (prefix === '/') return allowSlashNamespaces ? namespaceToken : plainToken
  if (prefix === '$') return codex ? skillToken : plainToken
  return prefix === '@' ? plainToken : null
}

const mentionHere = new RegExp(mentionStart, 'uy')
/** Where such letters follow the caret, what is being written ends. */
const nextWords = new RegExp(`[${unparted}].*`, 'su')

function beginsWord(text: string, place: number): boolean {
  mentionHere.lastIndex = place
  return place === 0 || /\s/.test(text[place - 1]!) || mentionHere.test(text)
}

/** The mention, command or skill that the text before the caret begins. */
export function parseTrigger(text: string, caret: number, rules: TriggerRules): MentionTrigger | null {
  let start = caret
  while (!beginsWord(text, start)) start--
  const prefix = start < caret ? text[start] : undefined
  const pattern = tokenPattern(prefix, rules)
  const written = text.slice(start + 1, caret)
  const lengthOf = (rest: string) => pattern!.exec(rest)![0].length
  if (!pattern || lengthOf(written) !== written.length) return null
  if (prefix === '/' && text.slice(0, start).trim() !== '') return null
  return {
    prefix: prefix as TriggerPrefix,
    query: written.toLowerCase(),
    start,
    end: caret + lengthOf(text.slice(caret).replace(nextWords, '')),
  }
}

const mentionSources = new Set(['agent', 'browser', 'integration', 'mcp'])

const isMentionable = ({ source }: ComposerSuggestion) => mentionSources.has(source)

const contains = (query: string, ...texts: string[]) => texts.some((text) => text.toLowerCase().includes(query))

function localAgentSuggestion({ id, name, folder }: LocalMentionAgent): ComposerSuggestion {
  const slug = localAgentSlug(id)
  return {
    source: 'agent',
    name: slug,
    display_name: name,
    description: folder,
    skill_model_visible: false,
    agent: { id, name, slug },
  }
}

/** The service has already searched its own agents, so only lists that are complete here are searched again. */
export function mentionSuggestions(
  loaded: readonly ComposerSuggestion[],
  query: string,
  { codex, localAgents }: { codex: boolean; localAgents?: readonly LocalMentionAgent[] | undefined },
): ComposerSuggestion[] {
  if (!codex && !localAgents) return loaded.filter(isMentionable)
  const local = (localAgents ?? []).map(localAgentSuggestion)
  const localNames = new Set(local.map(({ name }) => name))
  const others = codex ? loaded.filter((each) => isMentionable(each) && !localNames.has(each.name)) : []
  return [...local, ...others].filter(({ name, display_name }) => contains(query, display_name, name))
}

export function commandSuggestions(
  loaded: readonly ComposerSuggestion[],
  { prefix, query }: Pick<MentionTrigger, 'prefix' | 'query'>,
  localCommands: readonly ComposerSuggestion[] = [],
): ComposerSuggestion[] {
  const localNames = new Set(localCommands.map(({ name }) => name))
  const rank = ({ name }: ComposerSuggestion) => (name.toLowerCase().startsWith(query) ? 0 : 1)
  return [...localCommands, ...loaded.filter(({ name }) => !localNames.has(name))]
    .filter((suggestion) => !isMentionable(suggestion) && (prefix === '/' || suggestion.skill_model_visible))
    .filter(({ name, display_name, description }) => contains(query, name, display_name, description))
    .toSorted((a, b) => rank(a) - rank(b) || a.name.localeCompare(b.name))
}
