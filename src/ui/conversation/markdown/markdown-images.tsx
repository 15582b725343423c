import { lazy, type ReactNode, Suspense, use, useState } from 'react'
import { AgentLink } from './agent-link.tsx'
import { buildSettings } from '#shared/build-settings.ts'
import { type LibraryImageSource, parseAgentLibraryLink } from '#ui/state/api/library-link.ts'
import { InsideLinkContext, MarkdownOptionsContext } from './markdown-options.ts'
import type { ElementProps } from './markdown-tree.ts'

const AgentImageTile = lazy(async () => ({ default: (await import('../images/image-tile.tsx')).AgentImageTile }))

const incompleteImage = 'streamdown:incomplete-image'

export function MarkdownImage({ src, alt = '' }: ElementProps<'img'>) {
  const { allowRemoteImages, wanted, onWant, libraryImages } = use(MarkdownOptionsContext)
  const isInsideLink = use(InsideLinkContext)
  const label = alt.trim()
  if (!allowRemoteImages) return label || 'Image'
  if (typeof src !== 'string' || src === incompleteImage) return <LoadingImage />
  const fileId = libraryImages && parseAgentLibraryLink(src, libraryImages)
  if (!fileId) {
    // The page's own address means nothing outside the window, and much inside it.
    const url = URL.parse(src, buildSettings.webOrigin)
    if (!url) return label || 'Image unavailable'
    // The service knows the message anyway; nobody else needs to hear of it.
    const isOwn = url.protocol === 'data:' || url.origin === buildSettings.webOrigin
    if (isOwn || wanted.has(url.host)) return <RemoteImage key={src} address={url.href} label={label} />
    return <WaitingImage host={url.host} label={label} onLoad={() => onWant(url.host)} />
  }
  if (isInsideLink) return label || 'Library image'
  const link = <AgentLink href={src}>{label || 'Library image'}</AgentLink>
  return <LibraryImage source={libraryImages} fileId={fileId} label={label || 'Library image'} fallback={link} />
}

function WaitingImage({ host, label, onLoad }: { host: string; label: string; onLoad: () => void }) {
  return (
    <button
      type="button"
      className="agent-link-chip"
      onClick={(event) => {
        // It may stand in a link.
        event.preventDefault()
        event.stopPropagation()
        onLoad()
      }}
    >
      <span className="truncate">{label || 'Image'}</span>
      <span className="truncate text-fg-muted">Load from {host}</span>
    </button>
  )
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
