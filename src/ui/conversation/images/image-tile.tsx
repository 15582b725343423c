import { type MouseEventHandler, type ReactNode, useState } from 'react'
import { FileName, readableFileName } from '#ui/base/common/file-name.tsx'
import { lateCode } from '#ui/base/common/late-code.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { focusOutline } from '#ui/base/kit/core/states.ts'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Icon } from '#ui/base/kit/icon.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { Skeleton } from '#ui/base/kit/skeleton.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { ImageResource, LoadImage } from './image-cache.ts'
import { ImageIcon } from './image-icon.ts'
import { useLazyImage } from './use-lazy-image.ts'

const useEnlargedImage = lateCode(() => import('./enlarged-image.tsx'))

interface ImageSource {
  label: string
  load: LoadImage
  resource?: ImageResource | undefined
}

export interface AgentImageTileProps extends ImageSource {
  /** The name to save the image under, when the loader brings none; else the label. */
  filename?: string | undefined
  /** Stands in for an image that can't be shown. */
  fallback?: ReactNode
  /** What to show until the image has loaded. */
  pending?: 'placeholder' | 'fallback'
  retry?: (() => void) | undefined
}

const hairline =
  'after:pointer-events-none after:absolute after:inset-0 after:rounded-[inherit] after:inset-ring after:inset-ring-line-soft'

/** Built of inline elements alone, since it also stands inside a paragraph. */
export function AgentImageTile({
  label: name,
  filename = name,
  load,
  resource,
  fallback,
  pending = 'placeholder',
  retry,
}: AgentImageTileProps) {
  const label = readableFileName(name)
  const { tileRef, image, hasFailed, fail } = useLazyImage<HTMLSpanElement>(load, filename, resource)
  const [isEnlarged, setIsEnlarged] = useState(false)
  const preview = useEnlargedImage(isEnlarged)
  const shown = hasFailed ? null : image

  if (fallback && (hasFailed || (!image && pending === 'fallback'))) return <span ref={tileRef}>{fallback}</span>
  return (
    <span ref={tileRef} className="my-1 flex w-fit max-w-full min-w-0 flex-col gap-1">
      <button
        type="button"
        disabled={!shown}
        aria-label={`Enlarge ${label}`}
        className={mergeClassNames(
          'relative w-fit max-w-full overflow-hidden rounded-lg',
          hairline,
          focusOutline,
          shown && 'cursor-zoom-in',
        )}
        onClick={() => setIsEnlarged(true)}
      >
        {shown ? (
          <img src={shown.url} alt={label} className="block max-h-52 max-w-full object-contain" onError={fail} />
        ) : (
          <Placeholder hasFailed={hasFailed} />
        )}
      </button>
      <span className="flex max-w-full items-center gap-2">
        <Text size="sm" tone="muted" title={label}>
          <FileName name={label} />
        </Text>
        {hasFailed && retry && (
          <Button size="compact-xs" variant="ghost" onClick={retry}>
            Retry
          </Button>
        )}
      </span>
      {shown && preview && (
        <preview.EnlargedImage image={shown} label={label} open={isEnlarged} onOpenChange={setIsEnlarged} />
      )}
    </span>
  )
}

function Placeholder({ hasFailed }: { hasFailed: boolean }) {
  return (
    <span className="flex h-32 w-48 flex-col items-center justify-center gap-2 bg-surface text-fg-muted">
      <Icon icon={ImageIcon} size="lg" />
      <Text size="sm" tone="muted">
        {hasFailed ? 'Image unavailable' : 'Loading image…'}
      </Text>
    </span>
  )
}

export interface AgentImageThumbnailProps extends ImageSource {
  retry?: (() => void) | undefined
  onDownload?: MouseEventHandler | undefined
  fallback?: ReactNode
}

export function AgentImageThumbnail({
  label: name,
  load,
  resource,
  retry,
  onDownload,
  fallback,
}: AgentImageThumbnailProps) {
  const label = readableFileName(name)
  const { tileRef, image, hasFailed, fail } = useLazyImage<HTMLSpanElement>(load, name, resource)
  const [isEnlarged, setIsEnlarged] = useState(false)
  const preview = useEnlargedImage(isEnlarged)
  const shown = hasFailed ? null : image
  const canRetry = hasFailed && retry !== undefined

  if (hasFailed && fallback) return <span ref={tileRef}>{fallback}</span>
  return (
    <span ref={tileRef} className="block size-24">
      <button
        type="button"
        title={label}
        aria-label={`${shown ? 'Enlarge' : canRetry ? 'Retry' : 'Loading'} ${label}`}
        disabled={!shown && !canRetry}
        className={mergeClassNames(
          'relative flex size-full items-center justify-center overflow-hidden rounded-lg bg-surface text-fg-muted',
          hairline,
          focusOutline,
          shown && 'cursor-zoom-in',
        )}
        onClick={() => (shown ? setIsEnlarged(true) : retry?.())}
      >
        {shown && <img src={shown.url} alt="" className="size-full object-cover" onError={fail} />}
        {!shown && !hasFailed && <Skeleton className="size-full" />}
        {hasFailed && <Icon icon={canRetry ? iconRegistry.RotateCw : iconRegistry.CircleAlert} size="lg" />}
      </button>
      {shown && preview && (
        <preview.EnlargedImage
          image={shown}
          label={label}
          open={isEnlarged}
          onOpenChange={setIsEnlarged}
          onDownload={onDownload}
        />
      )}
    </span>
  )
}
