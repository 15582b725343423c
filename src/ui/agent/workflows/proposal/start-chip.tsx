import { useState } from 'react'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Icon } from '#ui/base/kit/icon.tsx'
import { Clock, Zap } from '#ui/base/kit/icons/registry.ts'
import { VisuallyHidden } from '#ui/base/kit/text.tsx'
import type { AssetUrl } from '../run/step-rows.tsx'
import type { StartDescription } from '../texts/schedule-words.ts'

export interface ProposalStartChipProps {
  start: StartDescription
  assetUrl: AssetUrl
}

/** What starts a proposed workflow. */
export function ProposalStartChip({ start: { logo, schedule, title, detail }, assetUrl }: ProposalStartChipProps) {
  const [isMissing, setIsMissing] = useState(false)
  return (
    <span className="inline-flex h-8 max-w-full items-center gap-1.5 rounded-full border border-line ps-1 pe-3 text-ui-compact">
      <span className="grid size-6 shrink-0 place-items-center rounded-full bg-surface-hover text-fg-muted">
        {logo && !isMissing ? (
          <img
            src={assetUrl(logo)}
            alt=""
            className={mergeClassNames('size-3.5', logo.includes('github') && 'dark:invert')}
            onError={() => setIsMissing(true)}
          />
        ) : (
          <Icon icon={schedule ? Clock : Zap} size="sm" />
        )}
      </span>
      <span className="min-w-0 truncate font-medium" title={title}>
        <VisuallyHidden>Starts </VisuallyHidden>
        {title}
      </span>
      {detail && <span className="shrink-0 text-fg-muted">· {detail}</span>}
    </span>
  )
}
