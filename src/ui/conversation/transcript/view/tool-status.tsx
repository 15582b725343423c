import type { ReactNode } from 'react'
import type { ToolActivityPart } from '#shared/records/message-part.ts'
import { DotGridSpinner } from '#ui/base/common/dot-grid-spinner.tsx'
import { Icon } from '#ui/base/kit/icon.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { IntegrationProviderLogo } from '../../integrations/provider-logo.tsx'

export function ToolStatusGlyph({ status }: { status: ToolActivityPart['status'] }) {
  if (status === 'running') return <DotGridSpinner className="size-icon-sm" />
  if (status === 'completed') return <Icon icon={iconRegistry.Check} size="sm" tone="muted" />
  if (status === 'failed') return <Icon icon={iconRegistry.CircleAlert} size="sm" tone="danger" />
  return <span aria-hidden className="m-1 size-1.5 shrink-0 rounded-full bg-line-control" />
}

export interface ToolkitLogoProps {
  toolkit: string
  source: ((toolkit: string) => string | null | undefined) | undefined
  fallback?: ReactNode
}

/** The logo of an app that an agent used. */
export function ToolkitLogo({ toolkit, source, fallback = null }: ToolkitLogoProps) {
  const address = source?.(toolkit)
  if (!address) return fallback
  return <IntegrationProviderLogo toolkit={toolkit} src={address} size="xs" fallback={fallback} />
}
