import { use } from 'react'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Icon } from '#ui/base/kit/icon.tsx'
import type { IconComponent } from '#ui/base/kit/icons/define-icon.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { VisuallyHidden } from '#ui/base/kit/text.tsx'
import { AgentLink } from './agent-link.tsx'
import { parseAgentLibraryLink } from '#ui/state/api/library-link.ts'
import {
  type AgentAppLink,
  parseAppLink,
  parsePullRequestLink,
  type PullRequestDetails,
  type PullRequestLink,
} from './links.ts'
import { LibraryImage } from './markdown-images.tsx'
import { MarkdownOptionsContext } from './markdown-options.ts'
import type { ElementProps } from './markdown-tree.ts'

type LinkElementProps = ElementProps<'a'> & { readonly 'data-text'?: string }

/** A link of a rendered text: to an app, a pull request, an image of the agent's library, or anywhere else. */
export function MarkdownLink({ href = '', children, 'data-text': text }: LinkElementProps) {
  const { libraryImages } = use(MarkdownOptionsContext)
  const plain = <AgentLink href={href}>{children}</AgentLink>
  const app = parseAppLink(href, text)
  if (app) return <AppChip href={href} app={app} />
  if (text === undefined) return plain
  const pullRequest = parsePullRequestLink(href, text)
  if (pullRequest) return <PullRequestChip href={href} link={pullRequest} />
  const fileId = libraryImages && parseAgentLibraryLink(href, libraryImages)
  if (!fileId) return plain
  const label = text === '' || text === href ? 'Library image' : text
  return <LibraryImage source={libraryImages} fileId={fileId} label={label} fallback={plain} pending="fallback" />
}

function AppChip({ href, app: { name, site } }: { href: string; app: AgentAppLink }) {
  return (
    <AgentLink href={href} title={href} className="agent-link-chip">
      <span className="agent-link-chip-mark">{site.charAt(0).toUpperCase()}</span>
      <span className="truncate">{name}</span>
      <span className="shrink-0 text-fg-muted">Quillmar app</span>
    </AgentLink>
  )
}

const statuses: Record<PullRequestDetails['status'], { label: string; colour: string; icon: IconComponent }> = {
  open: { label: 'Open', colour: 'text-[light-dark(#1a7f37,#3fb950)]', icon: iconRegistry.GitPullRequest },
  draft: { label: 'Draft', colour: 'text-[light-dark(#59636e,#9198a1)]', icon: iconRegistry.GitPullRequestDraft },
  merged: { label: 'Merged', colour: 'text-[light-dark(#8250df,#a371f7)]', icon: iconRegistry.GitMerge },
  closed: { label: 'Closed', colour: 'text-[light-dark(#cf222e,#f85149)]', icon: iconRegistry.GitPullRequestClosed },
  unavailable: { label: 'Status unavailable', colour: 'text-fg-muted', icon: iconRegistry.GitPullRequest },
}

function PullRequestChip({ href, link }: { href: string; link: PullRequestLink }) {
  const { pullRequests } = use(MarkdownOptionsContext)
  const { owner, repo, number, url } = link
  const details = pullRequests?.(url)
  const status = details && statuses[details.status]
  const title = details?.title ?? link.title
  const tooltip = [`${owner}/${repo}#${number}`, title, status?.label].filter(Boolean).join(' · ')
  return (
    <AgentLink href={href} title={tooltip} className="agent-link-chip">
      <Icon
        icon={status?.icon ?? iconRegistry.GitPullRequest}
        size="sm"
        className={mergeClassNames(status?.colour ?? 'text-fg-muted')}
      />
      <span className="shrink-0 tabular-nums">#{number}</span>
      {title && <span className="truncate">{title}</span>}
      <span className="shrink-0 text-fg-muted">{repo}</span>
      {status && <VisuallyHidden>{status.label}</VisuallyHidden>}
    </AgentLink>
  )
}
