import type { ReactNode } from 'react'
import { useAction } from '#ui/base/common/use-action.ts'
import { DocumentFrame } from './frame/document-frame.tsx'
import { type OpenDocument, openDocuments } from './frame/open-documents.ts'
import type { LeaveDocument } from './frame/use-close-guard.ts'

export interface DocumentViewerProps {
  document: OpenDocument
  agentMark?: ReactNode
  onGuard: (leave: LeaveDocument | null) => void
  onOpenLink: (address: string) => void
}

/** One open document, until it is closed. */
export function DocumentViewer({ document, ...props }: DocumentViewerProps) {
  const { pending, error, run } = useAction()
  const reload = () =>
    run(async (signal) => {
      const source = await document.source.reload(signal)
      if (!signal.aborted) openDocuments.reload(document, source)
    })

  return (
    <DocumentFrame
      {...props}
      document={document}
      readOnlyNote="This version is read-only."
      reloadError={error === null ? null : 'The newest version could not be loaded. Try again.'}
      isReloading={pending}
      onReload={() => void reload()}
      onClose={() => openDocuments.close(document)}
    />
  )
}
