import type { ReactNode } from 'react'
import { formatClockOrDay } from '#ui/base/common/times.ts'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { focusOutline } from '#ui/base/kit/core/states.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Icon } from '#ui/base/kit/icon.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { ScrollArea } from '#ui/base/kit/scroll-area.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { BrowserRecent } from '#ui/state/cache/rows.ts'

export interface HomeTools {
  readonly openLibrary?: (() => void) | undefined
  readonly openThreads?: (() => void) | undefined
  readonly openApps?: (() => void) | undefined
}

export type Destination = 'local' | 'remote' | 'desktop' | 'terminal'

const destinations = {
  local: { label: 'Local browser', description: 'This computer', icon: iconRegistry.Laptop },
  remote: { label: 'Remote browser', description: 'Agent’s computer', icon: iconRegistry.Globe },
  desktop: { label: 'Open desktop', description: 'Full agent desktop', icon: iconRegistry.Computer },
  terminal: { label: 'Terminal', description: 'Agent’s shell', icon: iconRegistry.Terminal },
}

const tools = [
  { name: 'openLibrary', label: 'Library', icon: iconRegistry.BookOpen },
  { name: 'openThreads', label: 'Threads', icon: iconRegistry.MessagesSquare },
  { name: 'openApps', label: 'Team apps', icon: iconRegistry.LayoutGrid },
] as const

const maxSuggestions = 4
const maxRecents = 8

const hostOf = (url: string) => URL.parse(url)?.host ?? ''

/** The pages visited last, one of each site. */
export function suggestedPages(recents: readonly BrowserRecent[]): BrowserRecent[] {
  const hosts = new Map<string, BrowserRecent>()
  for (const page of recents) if (!hosts.has(hostOf(page.url))) hosts.set(hostOf(page.url), page)
  return [...hosts.values()].slice(0, maxSuggestions)
}

export interface BrowserHomeProps {
  location: 'local' | 'remote'
  recents: readonly BrowserRecent[]
  tools: HomeTools
  canOpenTerminal: boolean
  /** There is no other computer to choose. */
  isLocalOnly: boolean
  /** A Local agent works in the tabs, signed in wherever the person is. */
  canAgentBrowse: boolean
  onNavigate: (url: string) => void
  onChoose: (destination: Destination) => void
}

/** What an empty tab offers. */
export function BrowserHome(props: BrowserHomeProps) {
  const { location, recents, canOpenTerminal, isLocalOnly, canAgentBrowse, onNavigate, onChoose } = props
  const offered = tools.filter(({ name }) => props.tools[name])
  const suggested = suggestedPages(recents)
  const choices = (Object.keys(destinations) as Destination[]).filter((each) => each !== 'terminal' || canOpenTerminal)
  return (
    <ScrollArea
      viewportProps={{
        role: 'region',
        'aria-label': location === 'local' ? 'Local browser home' : 'Remote browser home',
      }}
      className="size-full"
      contentClassName="flex flex-col gap-5 px-5 py-4"
    >
      {canAgentBrowse && (
        <Section title="Local browser">
          <Text as="p" tone="muted">
            OpenClaw can read and navigate the active tab in this conversation.
          </Text>
        </Section>
      )}
      {!isLocalOnly && (
        <Section title="Browse with">
          <div className="grid grid-cols-2 gap-2 @max-[24rem]/browser:grid-cols-1">
            {choices.map((choice) => {
              const { label, description, icon } = destinations[choice]
              const isCurrent = choice === location
              return (
                <button
                  key={choice}
                  type="button"
                  aria-pressed={choice === 'local' || choice === 'remote' ? isCurrent : undefined}
                  onClick={() => onChoose(choice)}
                  className={mergeClassNames(
                    'flex h-14 min-w-0 cursor-pointer items-center gap-3 rounded-lg px-3 text-start transition-colors duration-hover',
                    isCurrent ? 'inset-ring-[1.5px] inset-ring-fg' : 'bg-surface hovered:bg-surface-hover',
                    focusOutline,
                  )}
                >
                  <Icon icon={icon} tone="muted" />
                  <span className="min-w-0">
                    <Text weight="medium" truncate>
                      {label}
                    </Text>
                    <Text size="sm" tone="muted" truncate>
                      {description}
                    </Text>
                  </span>
                </button>
              )
            })}
          </div>
        </Section>
      )}
      {offered.length > 0 && (
        <Section title="Tools">
          <div className="-ms-2 flex flex-wrap gap-1">
            {offered.map(({ name, label, icon }) => (
              <Button key={name} variant="plain" size="compact" icon={icon} onClick={props.tools[name]}>
                {label}
              </Button>
            ))}
          </div>
        </Section>
      )}
      {suggested.length > 0 && (
        <Section title="Suggested">
          <div className="grid grid-cols-2 gap-2">
            {suggested.map(({ url, title }) => (
              <Button
                key={url}
                variant="secondary"
                title={title}
                icon={iconRegistry.Globe}
                className="min-w-0 justify-start font-normal"
                onClick={() => onNavigate(url)}
              >
                <span className="truncate">{title}</span>
              </Button>
            ))}
          </div>
        </Section>
      )}
      <Section title="Recents">
        {recents.length === 0 && (
          <Text as="p" tone="muted">
            Pages you open in this browser will appear here.
          </Text>
        )}
        <ul className="-mx-2">
          {recents.slice(0, maxRecents).map(({ url, title, visitedAt }) => (
            <li key={url}>
              <button
                type="button"
                onClick={() => onNavigate(url)}
                className={mergeClassNames(
                  'flex h-8 w-full cursor-pointer items-center gap-2 rounded-md px-2 text-start text-ui-compact hovered:bg-surface-hover',
                  focusOutline,
                )}
              >
                <Icon icon={iconRegistry.Globe} size="sm" className="text-fg-subtle" />
                <span className="truncate">{title}</span>
                <span className="max-w-[40%] shrink-0 truncate text-ui-sm text-fg-subtle">{hostOf(url)}</span>
                <time
                  dateTime={new Date(visitedAt).toISOString()}
                  className="ms-auto shrink-0 text-ui-sm text-fg-subtle"
                >
                  {formatClockOrDay(visitedAt)}
                </time>
              </button>
            </li>
          ))}
        </ul>
      </Section>
    </ScrollArea>
  )
}

const Section = ({ title, children }: { title: string; children: ReactNode }) => (
  <section className="flex flex-col gap-2">
    <Text as="h3" size="sm" tone="subtle">
      {title}
    </Text>
    {children}
  </section>
)
