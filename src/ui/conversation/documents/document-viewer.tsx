import { type ReactNode, useEffect, useState } from 'react'
import { DocumentFrame } from './frame/document-frame.tsx'
import { type OpenDocument, openDocuments } from './frame/open-documents.ts'

export interface DocumentViewerProps {
  document: OpenDocument
  agentMark?: ReactNode
  onGuard: (leave: ((callback: () => void) => void) | null) => void
  onOpenLink: (address: string) => void
}

/** One open document, until it is closed. */
export function DocumentViewer({ document, ...props }: DocumentViewerProps) {
  const [run] = useState(() => new AbortController())
  const [isReloading, setIsReloading] = useState(false)
  const [error, setError] = useState<string | null>(null)
  useEffect(() => () => run.abort(), [run])

  async function reload(): Promise<void> {
    setIsReloading(true)
    setError(null)
    try {
      const source = await document.source.reload(run.signal)
      if (!run.signal.aborted) openDocuments.reload(document, source)
    } catch {
      if (!run.signal.aborted) setError('The newest version could not be loaded. Try again.')
    }
    setIsReloading(false)
  }

  return (
    <DocumentFrame
      {...props}
      document={document}
      readOnlyNote="This version is read-only."
      reloadError={error}
      isReloading={isReloading}
      onReload={() => void reload()}
      onClose={() => openDocuments.close(document)}
    />
  )
}
