import { useState } from 'react'
import { Button } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { FileText } from '#ui/base/kit/icons/registry.ts'
import { SettingsSection } from '#ui/base/kit/settings-layout.tsx'
import { Skeleton } from '#ui/base/kit/skeleton.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { PanelRow } from '#ui/base/common/panel-row.tsx'
import { type ReadRecord, useRecordControl } from '#ui/base/common/record-control.ts'
import { useAction } from '#ui/base/common/use-action.ts'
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
  const readAfter =
    (cursor: string | null): ReadRecord<Awaited<ReturnType<typeof documents.list>>> =>
    async (signal, shown) => {
      const page = await documents.list({ organizationId, createdByAgent: agentId, cursor, signal })
      return { ...page, documents: [...(cursor === null ? [] : (shown?.documents ?? [])), ...page.documents] }
    }
  const { data, loading, error, control } = useRecordControl(readAfter(null), '')
  const opening = useAction()
  const [openingId, setOpeningId] = useState<string | null>(null)

  const load = (cursor: string | null) => {
    opening.clearError()
    void control.load(readAfter(cursor))
  }
  const open = ({ id, slug }: ListedDocument) => {
    control.forgetError()
    setOpeningId(id)
    void opening.run(async (signal) => {
      const page = await documents.page({ organizationId, reference: slug ?? id, signal })
      if (!signal.aborted) onOpen(page)
    })
  }

  return (
    <SettingsSection title="Documents">
      {opening.error !== null && <Callout tone="danger" description="The document could not be opened. Try again." />}
      {error !== null && (
        <Callout
          tone="danger"
          description="Documents could not be loaded. Try again."
          action={
            !data && (
              <Button variant="outline" size="compact" onClick={() => load(null)}>
                Retry
              </Button>
            )
          }
        />
      )}
      {!data && error === null && <Skeleton className="h-24" aria-label="Loading documents" />}
      {data?.documents.length === 0 && (
        <Text as="p" tone="muted">
          No documents created by this agent yet.
        </Text>
      )}
      {data && data.documents.length > 0 && (
        <div className="-mx-2 flex flex-col">
          {data.documents.map((document) => (
            <PanelRow
              key={document.id}
              icon={FileText}
              title={document.title?.trim() || 'Untitled'}
              openIcon={null}
              trailing={
                <Text as="span" size="sm" tone="muted">
                  {opening.pending && document.id === openingId ? 'Opening…' : `Version ${document.version ?? 1}`}
                </Text>
              }
              disabled={opening.pending}
              onOpen={() => open(document)}
            />
          ))}
          {data.next !== null && (
            <Button
              variant="quiet"
              size="compact"
              className="self-start"
              disabled={loading}
              focusableWhenDisabled
              onClick={() => load(data.next)}
            >
              {loading ? 'Loading…' : 'More documents'}
            </Button>
          )}
        </div>
      )}
    </SettingsSection>
  )
}
