import { type ReactNode, useCallback, useState } from 'react'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Icon } from '#ui/base/kit/icon.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { type LogoFit, logoFitTransform, measureLogo } from './logo-fit.ts'
import { integrationLogoUrl } from './logo-url.ts'

const sizes = {
  xs: { tile: 'size-icon-md rounded-ui-xs', image: 'size-icon-xs', glyph: 'xs' },
  sm: { tile: 'size-control-md rounded-md', image: 'size-icon-lg', glyph: 'lg' },
  md: { tile: 'size-control-lg rounded-md', image: 'size-icon-lg', glyph: 'md' },
  lg: { tile: 'size-control-xl rounded-lg', image: 'size-3/5', glyph: 'lg' },
  xl: { tile: 'size-12 rounded-lg', image: 'size-3/5', glyph: 'lg' },
} as const

/** Measured once for the whole page, so that no logo jumps after it is shown. */
const fits = new Map<string, LogoFit>()

export interface IntegrationProviderLogoProps {
  toolkit: string
  src?: string | null | undefined
  size?: keyof typeof sizes
  className?: string
  /** In place of the tile, when there is no logo. */
  fallback?: ReactNode
}

/** The logo of an app on a white tile. */
export function IntegrationProviderLogo({
  toolkit,
  src,
  size = 'xl',
  className,
  fallback,
}: IntegrationProviderLogoProps) {
  const url = src ?? integrationLogoUrl(toolkit)
  const [failedUrl, setFailedUrl] = useState<string | null>(null)
  const [, setMeasured] = useState<string | null>(null)
  const fit = fits.get(url)
  const hasFailed = failedUrl === url
  const measure = useCallback(
    (image: HTMLImageElement | null) => {
      if (!image?.complete || image.naturalWidth === 0) return
      if (!fits.has(url)) fits.set(url, measureLogo(image))
      setMeasured(url)
    },
    [url],
  )
  if (hasFailed && fallback !== undefined) return fallback
  const look = sizes[size]
  return (
    <span
      className={mergeClassNames(
        'inline-flex shrink-0 items-center justify-center overflow-hidden bg-white ring-1 ring-fg/10',
        look.tile,
        className,
      )}
    >
      {hasFailed ? (
        <Icon icon={iconRegistry.PlugZap} size={look.glyph} className="text-neutral-500" />
      ) : (
        <img
          key={url}
          ref={measure}
          src={url}
          alt=""
          width={28}
          height={28}
          loading="lazy"
          onLoad={({ currentTarget }) => measure(currentTarget)}
          onError={() => setFailedUrl(url)}
          className={mergeClassNames(
            'object-contain transition-opacity duration-150 motion-reduce:transition-none',
            fit?.fill ? 'size-full' : look.image,
            !fit && 'opacity-0',
          )}
          style={fit && { transform: logoFitTransform(fit) }}
        />
      )}
    </span>
  )
}
