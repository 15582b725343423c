import { lazy, type ReactNode, Suspense, use, useState } from 'react'
import { AgentLink } from './agent-link.tsx'
import { type LibraryImageSource, parseAgentLibraryLink } from '#ui/state/api/library-link.ts'
import { InsideLinkContext, MarkdownOptionsContext } from './markdown-options.ts'
import type { ElementProps } from './markdown-tree.ts'

const AgentImageTile = lazy(async () => ({ default: (await import('../images/image-tile.tsx')).AgentImageTile }))

const incompleteImage = 'streamdown:incomplete-image'

export function MarkdownImage({ src, alt = '' }: ElementProps<'img'>) {
  const { allowRemoteImages, libraryImages } = use(MarkdownOptionsContext)
  const isInsideLink = use(InsideLinkContext)
  const label = alt.trim()
  if (!allowRemoteImages) return label || 'Image'
  if (typeof src !== 'string' || src === incompleteImage) return <LoadingImage />
  const fileId = libraryImages && parseAgentLibraryLink(src, libraryImages)
  if (!fileId) return <RemoteImage key={src} address={src} label={label} />
  if (isInsideLink) return label || 'Library image'
  const link = <AgentLink href={src}>{label || 'Library image'}</AgentLink>
  return <LibraryImage source={libraryImages} fileId={fileId} label={label || 'Library image'} fallback={link} />
}

function RemoteImage({ address, label }: { address: string; label: string }) {
  const [hasFailed, setHasFailed] = useState(false)
  if (hasFailed) return <span className="text-fg-muted">{label || 'Image unavailable'}</span>
  return (
    <img
      src={address}
      alt={label}
      className="agent-remote-image"
      loading="lazy"
      referrerPolicy="no-referrer"
      onError={() => setHasFailed(true)}
    />
  )
}

export interface LibraryImageProps {
  source: LibraryImageSource
  fileId: string
  label: string
  fallback: ReactNode
  pending?: 'placeholder' | 'fallback'
}

export function LibraryImage({
  source: { fetch },
  fileId,
  label,
  fallback,
  pending = 'placeholder',
}: LibraryImageProps) {
  return (
    <Suspense fallback={pending === 'fallback' ? fallback : <LoadingImage />}>
      <AgentImageTile
        key={fileId}
        label={label}
        load={(signal) => fetch(fileId, signal)}
        resource={{ owner: fetch, key: fileId }}
        fallback={fallback}
        pending={pending}
      />
    </Suspense>
  )
}

function LoadingImage() {
  return <span role="status" aria-label="Loading image" className="shimmer-fill inline-block h-32 w-48 rounded-lg" />
}
