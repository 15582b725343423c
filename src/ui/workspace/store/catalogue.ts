import { matchesWords, searchWords } from '#ui/agent/integrations/search-words.ts'
import { integrationPresentation } from '#ui/conversation/integrations/presentation.ts'
import type { AppConnectionsPage, CatalogEntry } from '#ui/state/api/records.ts'
import { groupByStoreCategory, type OrganizationApp, organizationApps, popularProviders } from './categories.ts'

export const providerPresentation = ({ toolkit, category, description }: CatalogEntry) => {
  const known = integrationPresentation(toolkit)
  return {
    category: category ?? known?.category ?? 'App integration',
    description: description ?? known?.description ?? 'Connect this app to your agent’s workflow.',
  }
}

/** Servers that the organization added itself are in no catalogue. Each has an account that names it. */
export function unlistedApps({ catalog, connections }: AppConnectionsPage): CatalogEntry[] {
  const known = new Set(catalog.map(({ toolkit }) => toolkit))
  return connections.flatMap(({ toolkit, name }) => {
    if (known.has(toolkit)) return []
    known.add(toolkit)
    return [
      {
        toolkit,
        name,
        category: 'Custom',
        description: 'Added by your organization.',
        can_create_account: false,
      },
    ]
  })
}

export type StoreCard =
  | { readonly kind: 'app'; readonly entry: CatalogEntry }
  | { readonly kind: 'organization'; readonly app: OrganizationApp }

export interface StoreSection {
  readonly key: string
  readonly title: string
  readonly description: string
  readonly cards: readonly StoreCard[]
}

export interface StoreCatalogue {
  /** Stand above all others, and repeat some of what they hold. */
  readonly lead: readonly StoreSection[]
  readonly categories: readonly StoreSection[]
  /** Of the categories. */
  readonly count: number
}

export type SearchStore = (search: string) => StoreCatalogue

export const countIn = (counts: AppConnectionsPage['connected_counts'], toolkit: string): number => {
  const count = counts && Object.hasOwn(counts, toolkit) ? counts[toolkit] : 0
  return typeof count === 'number' ? count : 0
}

const appCards = (entries: readonly CatalogEntry[]): StoreCard[] =>
  entries.map((entry): StoreCard => ({ kind: 'app', entry }))

/** Prepares the catalogue once, so that each typed letter only has to look through it. */
export function createStoreSearch(page: AppConnectionsPage): SearchStore {
  const { catalog, connections, connected_counts: connected } = page
  const unlisted = unlistedApps(page)
  const accounts = Map.groupBy(connections, ({ toolkit }) => toolkit)
  const texts = new Map(
    [...catalog, ...unlisted].map((entry) => {
      const { category, description } = providerPresentation(entry)
      const names = (accounts.get(entry.toolkit) ?? []).map(({ name }) => name)
      return [entry, [entry.name, entry.toolkit, category, description, ...names].join(' ').toLowerCase()]
    }),
  )
  return (search) => {
    const words = searchWords(search)
    const isFound = (entry: CatalogEntry) => words.every((word) => texts.get(entry)!.includes(word))
    const entries = catalog.filter(isFound)
    const lead: StoreSection[] = [
      {
        key: 'quillmar',
        title: 'Organization connections',
        description: 'Quillmar’s own apps for your repositories and Slack workspace. Settings open in your browser.',
        cards: organizationApps
          .filter(({ key, name }) => matchesWords(words, key, name))
          .map((app): StoreCard => ({ kind: 'organization', app })),
      },
      {
        key: 'connected',
        title: 'Connected',
        description: 'Your organization’s connected accounts.',
        cards: appCards([
          ...entries.filter(({ toolkit }) => countIn(connected, toolkit) > 0),
          ...unlisted.filter(isFound),
        ]),
      },
      {
        key: 'popular',
        title: 'Popular',
        description: 'Integrations with agent tools Quillmar has reviewed and tested.',
        cards: words.length > 0 ? [] : appCards(popularProviders(entries)),
      },
    ]
    return {
      lead: lead.filter(({ cards }) => cards.length > 0),
      categories: groupByStoreCategory(entries).map(({ entries: members, ...category }) => ({
        ...category,
        cards: appCards(members),
      })),
      count: entries.length,
    }
  }
}
