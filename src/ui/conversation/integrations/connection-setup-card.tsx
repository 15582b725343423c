import type { ReactNode } from 'react'
import { integrationPresentation } from './presentation.ts'
import { IntegrationProviderLogo } from './provider-logo.tsx'

export interface ConnectionSetupCardProps {
  provider: { readonly toolkit: string; readonly name: string }
  /** Of the title, so that the caller can name its card after it. */
  titleId: string
  /** The buttons. */
  actions: ReactNode
  children: ReactNode
}

/** Asks the person to set up one app. */
export function ConnectionSetupCard({ provider, titleId, actions, children }: ConnectionSetupCardProps) {
  const presentation = integrationPresentation(provider.toolkit)
  return (
    <div className="flex flex-col gap-2 px-(--card-pad,16px) pt-3.5 pb-3.5">
      <header className="flex items-center gap-3">
        <IntegrationProviderLogo toolkit={provider.toolkit} size="lg" />
        <div className="min-w-0">
          <h3 id={titleId} className="text-ui-title leading-6 font-medium tracking-ui-tight wrap-anywhere">
            {provider.name}
          </h3>
          {presentation && <p className="text-ui-sm leading-4 text-fg-muted">{presentation.category}</p>}
        </div>
      </header>
      <div className="flex flex-col gap-1">{children}</div>
      <div className="flex flex-wrap justify-end gap-2 *:min-w-40 empty:hidden @max-sm/card:*:grow">{actions}</div>
    </div>
  )
}
