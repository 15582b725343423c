import type { ComponentProps, ReactNode } from 'react'
import { PreviewIcon } from '#ui/base/kit/preview-icon.tsx'
import type { Time } from '../../cards/format/times.ts'
import { linkClicks } from '../../cards/frame/card-link.tsx'
import { CardIcon } from '../../cards/kit/icon.tsx'
import { CardHeader, CardSurface } from '../../cards/kit/surface.tsx'
import type { RequestCardProps } from './card-props.ts'
import type { Answering } from './use-answering.ts'

type Card = Pick<RequestCardProps, 'entry' | 'standing' | 'onOpenLink'>

interface RequestSurfaceProps extends Card, Omit<ComponentProps<'section'>, 'ref' | 'onClick'> {
  answering: Answering
  titleId: string
}

/** The surface of a request that can be answered. */
export function RequestSurface({ entry, standing, onOpenLink, answering, titleId, ...section }: RequestSurfaceProps) {
  return (
    <CardSurface
      ref={answering.card}
      aria-labelledby={titleId}
      aria-busy={standing.isSending || entry.loading || undefined}
      onClick={linkClicks(onOpenLink)}
      {...section}
    />
  )
}

interface SourceHeaderProps extends Pick<Card, 'standing'> {
  source: {
    readonly tool: string
    readonly path?: string | undefined
    readonly url?: string | undefined
    readonly read_at?: Time | undefined
  }
  logo: string | undefined
  status?: ReactNode
}

/** The tool that a request is about, with its logo or else the figure of its name. */
export function SourceHeader({ source: { tool, path, url, read_at }, logo, standing, status }: SourceHeaderProps) {
  const figure = <CardIcon name={tool} size={16} />
  return (
    <CardHeader
      tool={tool}
      icon={logo ? <PreviewIcon src={logo} fallback={figure} /> : figure}
      path={path}
      readAt={read_at}
      href={url}
      status={status}
      isAsking={standing.isAsking}
    />
  )
}
