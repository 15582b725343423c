import { type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import { CardGrid } from '#ui/agent/integrations/card-grid/card-grid.tsx'
import { placeSections, type SectionPlace } from '#ui/agent/integrations/card-grid/layout.ts'
import { useGridView } from '#ui/agent/integrations/card-grid/use-grid-view.ts'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { focusOutline } from '#ui/base/kit/core/states.ts'
import { Text } from '#ui/base/kit/text.tsx'
import type { StoreCard, StoreCatalogue, StoreSection } from './catalogue.ts'
import { cardHeight } from './provider-card.tsx'

/** The widths from which the cards stand in two and in three columns. */
const breakpoints = [576, 768]
const sectionGap = 24
/** In one column, the line below a title may need a second one. */
const headHeightFor = (columns: number) => (columns === 1 ? 68 : 48)

const allKey = 'all'
const cardKey = (card: StoreCard) => (card.kind === 'app' ? card.entry.toolkit : card.app.key)

/** The best of what was found stands at the top, wherever the person has scrolled to. */
function showTop(results: HTMLElement | null): void {
  if (!results) return
  const margin = Number.parseFloat(getComputedStyle(results).scrollMarginTop)
  const viewport = results.closest('[data-slot="scroll-area-viewport"]')
  if (viewport && results.getBoundingClientRect().top < viewport.getBoundingClientRect().top + margin)
    results.scrollIntoView({ block: 'start' })
}

export interface CategoryBrowserProps {
  catalogue: StoreCatalogue
  /** What was searched for. */
  search: string
  renderCard: (card: StoreCard) => ReactNode
}

/** All sections below each other, with a list that leads to each of them. */
export function CategoryBrowser({ catalogue, search, renderCard }: CategoryBrowserProps) {
  const { lead, categories, count } = catalogue
  const results = useRef<HTMLDivElement>(null)
  const view = useGridView(results, breakpoints)
  const [chosen, setChosen] = useState<string | null>(null)
  const [searched, setSearched] = useState(search)
  if (searched !== search) {
    setSearched(search)
    setChosen(null)
  }
  useLayoutEffect(() => showTop(results.current), [search])
  const headHeight = headHeightFor(view.columns)
  const sections = [...lead, ...categories]
  const places = placeSections(
    sections.map(({ cards }) => cards.length),
    view,
    { rowHeight: cardHeight, headHeight, gap: sectionGap },
  )

  function choose(key: string) {
    setChosen(key)
    const section = results.current?.querySelector<HTMLElement>(`[data-section="${key}"]`)
    const isStill = matchMedia('(prefers-reduced-motion: reduce)').matches
    section?.scrollIntoView({ block: 'start', behavior: isStill ? 'auto' : 'smooth' })
    section?.focus({ preventScroll: true })
  }

  const draw = (section: StoreSection, index: number) => (
    <Section
      key={section.key}
      section={section}
      place={places[index]!}
      columns={view.columns}
      headHeight={headHeight}
      renderCard={renderCard}
    />
  )
  const item = (key: string, title: string, size: number) => (
    <li key={key}>
      <CategoryButton title={title} count={size} isChosen={chosen === key} onClick={() => choose(key)} />
    </li>
  )
  return (
    <div className="@container">
      <div className="flex flex-col gap-4 @min-[56rem]:flex-row @min-[56rem]:gap-8">
        {sections.length > 0 && (
          <nav
            aria-labelledby="store-categories"
            className="shrink-0 @min-[56rem]:sticky @min-[56rem]:top-14 @min-[56rem]:max-h-[calc(100dvh-9rem)] @min-[56rem]:w-52 @min-[56rem]:self-start @min-[56rem]:overflow-y-auto"
          >
            <Text
              as="h3"
              id="store-categories"
              size="sm"
              tone="subtle"
              className="px-2 pt-0.5 pb-1.5 @max-[56rem]:sr-only"
            >
              Categories
            </Text>
            <ul className="-mx-2 flex gap-1 overflow-x-auto px-2 py-1 @min-[56rem]:mx-0 @min-[56rem]:flex-col @min-[56rem]:gap-0 @min-[56rem]:px-1">
              {lead.map(({ key, title, cards }) => item(key, title, cards.length))}
              {lead.length > 0 && categories.length > 0 && (
                <li aria-hidden className="m-2 hidden h-px bg-line-soft @min-[56rem]:block" />
              )}
              {categories.length > 0 && item(allKey, 'All integrations', count)}
              {categories.map(({ key, title, cards }) => item(key, title, cards.length))}
            </ul>
          </nav>
        )}
        {/* It stays when nothing is found, since its place is followed. */}
        <div ref={results} className="flex min-w-0 flex-1 scroll-mt-16 flex-col" style={{ gap: sectionGap }}>
          {sections.length === 0 && (
            <Text as="p" role="status" tone="muted" className="py-16 text-center">
              No matching integrations.
            </Text>
          )}
          {lead.map(draw)}
          {categories.length > 0 && (
            <div
              data-section={allKey}
              tabIndex={-1}
              className="flex scroll-mt-16 flex-col outline-none"
              style={{ gap: sectionGap }}
            >
              {categories.map((section, index) => draw(section, lead.length + index))}
            </div>
          )}
        </div>
      </div>
    </div>
  )
}

interface CategoryButtonProps {
  title: string
  count: number
  isChosen: boolean
  onClick: () => void
}

const CategoryButton = ({ title, count, isChosen, onClick }: CategoryButtonProps) => (
  <button
    type="button"
    aria-current={isChosen ? 'location' : undefined}
    onClick={onClick}
    className={mergeClassNames(
      'flex h-control-sm w-full cursor-pointer items-center gap-2 rounded-sm px-2 text-start text-ui-compact whitespace-nowrap text-fg-muted transition-colors duration-hover hover:text-fg motion-reduce:transition-none',
      isChosen && 'bg-selected font-medium text-fg',
      focusOutline,
    )}
  >
    <span className="flex-1 truncate">{title}</span>
    <span className="text-ui-sm font-normal text-fg-subtle tabular-nums">{count}</span>
  </button>
)

interface SectionProps {
  section: StoreSection
  place: SectionPlace
  columns: number
  headHeight: number
  renderCard: (card: StoreCard) => ReactNode
}

function Section({ section, place, columns, headHeight, renderCard }: SectionProps) {
  const { key, title, description, cards } = section
  return (
    <section
      data-section={key}
      aria-label={title}
      tabIndex={-1}
      className="scroll-mt-16 rounded-md outline-none"
      style={{ height: place.height }}
    >
      <div style={{ height: headHeight }}>
        <Text as="h3" weight="semibold" truncate>
          {title}
        </Text>
        <Text
          as="p"
          tone="muted"
          lines={columns === 1 ? 2 : undefined}
          truncate={columns > 1}
          className="text-ui-compact"
        >
          {description}
        </Text>
      </div>
      <CardGrid cards={cards} keyOf={cardKey} columns={columns} rowHeight={cardHeight} place={place}>
        {renderCard}
      </CardGrid>
    </section>
  )
}
