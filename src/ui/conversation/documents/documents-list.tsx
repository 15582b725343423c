import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { Button } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { FileText } from '#ui/base/kit/icons/registry.ts'
import { SettingsSection } from '#ui/base/kit/settings-layout.tsx'
import { Skeleton } from '#ui/base/kit/skeleton.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { PanelRow } from '#ui/base/common/panel-row.tsx'
import type { ApiClient } from '#ui/state/api/api-client.ts'
import type { DocumentPage, ListedDocument } from '#ui/state/api/clients/documents.ts'

export interface DocumentsListProps {
  documents: ApiClient['documents']
  organizationId: string
  agentId: string
  onOpen: (page: DocumentPage) => void
}

/** The documents that an agent made. It stands for one agent: give it a `key`. */
export function DocumentsList({ documents, organizationId, agentId, onOpen }: DocumentsListProps) {
  const [listed, setListed] = useState<readonly ListedDocument[] | null>(null)
  const [next, setNext] = useState<string | null>(null)
  const [isLoading, setIsLoading] = useState(true)
  const [openingId, setOpeningId] = useState<string | null>(null)
  const [error, setError] = useState<string | null>(null)
  const shown = useRef(new AbortController())

  const read = (cursor: string | null, signal: AbortSignal) =>
    documents.list({ organizationId, createdByAgent: agentId, cursor, signal }).then(
      (page) => {
        if (signal.aborted) return
        setListed((known) => [...(cursor === null ? [] : (known ?? [])), ...page.documents])
        setNext(page.next)
        setIsLoading(false)
      },
      () => {
        if (signal.aborted) return
        setError('Documents could not be loaded. Try again.')
        setIsLoading(false)
      },
    )

  function load(cursor: string | null): void {
    setIsLoading(true)
    setError(null)
    void read(cursor, shown.current.signal)
  }

  async function open({ id, slug }: ListedDocument): Promise<void> {
    const { signal } = shown.current
    setOpeningId(id)
    setError(null)
    try {
      const page = await documents.page({ organizationId, reference: slug ?? id, signal })
      if (!signal.aborted) onOpen(page)
    } catch {
      if (!signal.aborted) setError('The document could not be opened. Try again.')
    }
    if (!signal.aborted) setOpeningId(null)
  }

  const readFirst = useEffectEvent((signal: AbortSignal) => read(null, signal))
  useEffect(() => {
    const run = new AbortController()
    shown.current = run
    void readFirst(run.signal)
    return () => run.abort()
  }, [])

  return (
    <SettingsSection title="Documents">
      {error && (
        <Callout
          tone="danger"
          description={error}
          action={
            listed === null && (
              <Button variant="outline" size="compact" disabled={isLoading} onClick={() => load(null)}>
                Retry
              </Button>
            )
          }
        />
      )}
      {listed === null && isLoading && <Skeleton className="h-24" aria-label="Loading documents" />}
      {listed?.length === 0 && (
        <Text as="p" tone="muted">
          No documents created by this agent yet.
        </Text>
      )}
      {listed && listed.length > 0 && (
        <div className="-mx-2 flex flex-col">
          {listed.map((document) => (
            <PanelRow
              key={document.id}
              icon={FileText}
              title={document.title?.trim() || 'Untitled'}
              openIcon={null}
              trailing={
                <Text as="span" size="sm" tone="muted">
                  {document.id === openingId ? 'Opening…' : `Version ${document.version ?? 1}`}
                </Text>
              }
              disabled={openingId !== null}
              onOpen={() => void open(document)}
            />
          ))}
          {next !== null && (
            <Button
              variant="quiet"
              size="compact"
              className="self-start"
              disabled={isLoading}
              focusableWhenDisabled
              onClick={() => load(next)}
            >
              {isLoading ? 'Loading…' : 'More documents'}
            </Button>
          )}
        </div>
      )}
    </SettingsSection>
  )
}
