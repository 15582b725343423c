import { type ReactNode, useEffect, useId, useRef, useState } from 'react'
import type { WebSourcePart } from '#shared/records/message-part.ts'
import { nearView } from '#ui/base/common/near-view.ts'
import { CollapsiblePanel, CollapsibleRoot, CollapsibleTrigger } from '#ui/base/kit/collapsible.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { focusOutline } from '#ui/base/kit/core/states.ts'
import { Icon } from '#ui/base/kit/icon.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { PreviewIcon } from '#ui/base/kit/preview-icon.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { isPlainClick } from '../../markdown/link-clicks.ts'
import { chosenSources, sourceIconAddress, webSourceHost } from '../sources/web-source.ts'
import { useTranscript } from './transcript-context.ts'

/** Titles by source address, for as long as the row is there. */
type Titles = Map<string, string | null>

const chip =
  'flex h-6 max-w-56 min-w-0 items-center gap-1.5 rounded-md bg-surface px-2 text-ui-sm text-fg-muted transition-colors hover:bg-surface-hover hover:text-fg motion-reduce:transition-none'

/** Where an agent looked things up. */
export function SourcesRow({ sources }: { sources: readonly WebSourcePart[] }) {
  const [titles] = useState<Titles>(() => new Map())
  const [isOpen, setIsOpen] = useState(false)
  const listId = useId()
  const shown = chosenSources(sources)
  const hidden = sources.length - shown.length
  return (
    <CollapsibleRoot open={isOpen} onOpenChange={setIsOpen} className="min-w-0">
      <ul aria-label="Sources" className="flex flex-wrap gap-1.5 py-1">
        {shown.map((source) => (
          <li key={source.url} className="min-w-0">
            <SourceLink source={source} titles={titles} className={chip} />
          </li>
        ))}
        {hidden > 0 && (
          <li>
            <CollapsibleTrigger
              variant="plain"
              aria-label={isOpen ? 'Hide all sources' : `Show all ${sources.length} sources`}
              className={mergeClassNames(chip, focusOutline, 'cursor-pointer tabular-nums')}
            >
              {isOpen ? 'Hide' : `+${hidden}`}
            </CollapsibleTrigger>
          </li>
        )}
      </ul>
      {hidden > 0 && (
        <CollapsiblePanel timing="transcript" role="region" aria-labelledby={listId} className="-mx-2 px-2">
          <Text as="h3" id={listId} size="sm" tone="subtle" className="pt-1">
            All sources
          </Text>
          <ul className="py-1">
            {sources.map((source) => (
              <li key={source.url}>
                <SourceLink
                  source={source}
                  titles={titles}
                  showsHost
                  className="-mx-2 flex h-7 min-w-0 items-center gap-2 rounded-sm px-2 text-ui-compact hover:bg-surface-hover"
                />
              </li>
            ))}
          </ul>
        </CollapsiblePanel>
      )}
    </CollapsibleRoot>
  )
}

function SourceLink({
  source,
  titles,
  showsHost = false,
  className,
}: {
  source: WebSourcePart
  titles: Titles
  showsHost?: boolean
  className: string
}) {
  const { onOpenLink } = useTranscript()
  const { title, probe } = useSourceTitle(source, titles)
  const host = webSourceHost(source.url)
  return (
    <a
      href={source.url}
      title={title ? `${title} · ${host}` : host}
      target="_blank"
      rel="noopener noreferrer"
      className={mergeClassNames('relative', focusOutline, className)}
      onClick={(event) => {
        if (!onOpenLink || !isPlainClick(event)) return
        event.preventDefault()
        onOpenLink(source.url)
      }}
    >
      {probe}
      <WebSourceFavicon source={source} />
      <span className="truncate">{title ?? host}</span>
      {showsHost && title && <span className="ms-auto shrink-0 text-ui-sm text-fg-subtle">{host}</span>}
    </a>
  )
}

export function WebSourceFavicon({ source }: { source: WebSourcePart }) {
  return (
    <span className="flex shrink-0 *:size-icon-sm">
      <PreviewIcon src={sourceIconAddress(source)} fallback={<Icon icon={iconRegistry.Globe} size="sm" />} />
    </span>
  )
}

/** The title of a source. One that came without is asked for when its link is about to be seen. */
function useSourceTitle(
  { url, title, preview_url: address }: WebSourcePart,
  titles: Titles,
): { title: string | null; probe: ReactNode } {
  const { previews } = useTranscript()
  const [fetched, setFetched] = useState(() => titles.get(url))
  const probe = useRef<HTMLSpanElement>(null)
  const isMissing = !title && fetched === undefined && address !== undefined && previews !== null

  useEffect(() => {
    if (!isMissing || !probe.current) return
    let reader: ReturnType<typeof previews.read> | undefined
    const observer = new IntersectionObserver((entries) => {
      if (reader || !entries.some(({ isIntersecting }) => isIntersecting)) return
      observer.disconnect()
      reader = previews.read(address)
      reader.preview.then(
        (preview) => {
          const found = preview.title || null
          titles.set(url, found)
          setFetched(found)
        },
        // The host's name stays.
        () => undefined,
      )
    }, nearView)
    observer.observe(probe.current)
    return () => {
      observer.disconnect()
      reader?.release()
    }
  }, [isMissing, previews, address, url, titles])

  return {
    title: title ?? fetched ?? null,
    probe: isMissing && <span ref={probe} aria-hidden className="absolute size-px" />,
  }
}
