import type { ReactNode } from 'react'
import { formatShortAge } from '#ui/base/common/times.ts'
import { DotGridSpinner } from '#ui/base/common/dot-grid-spinner.tsx'
import { useMinuteClock } from '#ui/base/common/minute-clock.ts'
import { Icon } from '#ui/base/kit/icon.tsx'
import type { IconComponent } from '#ui/base/kit/icons/define-icon.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { IntegrationProviderLogo } from '#ui/conversation/integrations/provider-logo.tsx'
import type { ActivitySnapshot, ActivityThread, PullRequestStatus } from './activity-records.ts'
import { Footer, Line, Section } from './activity-parts.tsx'
import { automationActivityRows } from './automation-rows.ts'
import { SubagentStatusIcon } from './subagent-status-icon.tsx'

/** Where the panel can lead. */
export type ActivityView = 'threads' | 'automations' | 'library' | 'apps' | 'setup'

export interface ActivityPanelProps {
  active: boolean
  /** How many threads run. */
  running: number
  model: string | undefined
  agentName: string
  snapshot: ActivitySnapshot
  /** Gives nothing for a view that does not exist. */
  viewOpener: (view: ActivityView) => (() => void) | undefined
  onOpenSubagent: (thread: ActivityThread) => void
  onOpenLink: (url: string) => void
  onOpenBrowser: (() => void) | undefined
}

const shownRows = 3

export const pullRequestStateLabels: Readonly<Record<PullRequestStatus, string>> = {
  open: 'Open',
  draft: 'Draft',
  merged: 'Merged',
  closed: 'Closed',
  unavailable: '',
}

/** What an agent is doing, and the ways to look closer. */
export function ActivityPanel(props: ActivityPanelProps) {
  const { active, running, model, agentName, snapshot, viewOpener, onOpenBrowser } = props
  const { subagents, pullRequests } = snapshot
  const now = useMinuteClock()
  const automations = automationActivityRows(snapshot.automations ?? [], snapshot.workflows ?? [], now)
  const hasPullRequests = openPullRequests(snapshot).length > 0 || Boolean(pullRequests?.next_cursor)
  const hasThreads = subagents === null || subagents?.stale || (subagents?.subagents.length ?? 0) > 0
  const isEmpty = !hasPullRequests && !hasThreads && automations.length === 0
  const isLoading = subagents === undefined || pullRequests === undefined
  return (
    <>
      <header className="flex h-11 shrink-0 items-center gap-2 px-4">
        {active ? (
          <DotGridSpinner />
        ) : (
          <span aria-hidden className="mx-1 size-2 shrink-0 rounded-full bg-line-control" />
        )}
        <span className="font-semibold">{active ? 'Working' : 'Idle'}</span>
        {running > 0 && <span className="shrink-0 tabular-nums">{running} running</span>}
        <span title={model} className="ms-auto min-w-0 truncate text-ui-sm text-fg-muted">
          {model}
        </span>
      </header>
      {isEmpty && (
        <p role="status" className="m-0 px-4 pt-1 pb-3 text-fg-muted">
          {isLoading
            ? 'Loading…'
            : active
              ? `${agentName || 'The agent'} is working in this conversation.`
              : 'Nothing in progress in this conversation.'}
        </p>
      )}
      {hasPullRequests && <PullRequests {...props} />}
      {hasThreads && <Threads {...props} now={now} />}
      {automations.length > 0 && <Automations rows={automations} onOpen={viewOpener('automations')} />}
      <Integrations snapshot={snapshot} onOpen={viewOpener('apps')} />
      <Footer
        links={[
          ['Activity', viewOpener('threads')],
          ['Setup', viewOpener('setup')],
          ['Browser', onOpenBrowser],
        ]}
      />
    </>
  )
}

const openPullRequests = ({ pullRequests }: ActivitySnapshot) =>
  (pullRequests?.items ?? []).filter(({ status }) => status === 'open' || status === 'draft')

function PullRequests({ snapshot, viewOpener, onOpenLink }: ActivityPanelProps) {
  const open = openPullRequests(snapshot)
  const hasMore = open.length > shownRows || Boolean(snapshot.pullRequests?.next_cursor)
  return (
    <Section title="Pull requests" onOpenAll={hasMore ? viewOpener('library') : undefined}>
      {open.length === 0 && <Remark>Check older activity for pull requests.</Remark>}
      {open.slice(0, shownRows).map(({ id, title, url, status }) => (
        <Line
          key={id}
          icon={<Mark icon={status === 'draft' ? iconRegistry.GitPullRequestDraft : iconRegistry.GitPullRequest} />}
          title={title}
          detail={pullRequestStateLabels[status]}
          onOpen={() => onOpenLink(url)}
        />
      ))}
    </Section>
  )
}

function Threads({ snapshot, viewOpener, onOpenSubagent, now }: ActivityPanelProps & { now: number }) {
  const { subagents } = snapshot
  const rows = subagents?.subagents ?? []
  return (
    <Section title="Threads" onOpenAll={viewOpener('threads')}>
      {!subagents && <Remark>Couldn’t load threads.</Remark>}
      {subagents?.stale && (
        <Remark>
          {rows.length > 0
            ? 'Can’t reach the agent. Showing its last threads.'
            : 'Can’t reach the agent to list its threads.'}
        </Remark>
      )}
      {rows.slice(0, shownRows).map((thread) => (
        <Line
          key={thread.id}
          icon={<SubagentStatusIcon row={thread} />}
          title={thread.title}
          detail={formatShortAge(thread.updated_at ?? thread.started_at, now)}
          onOpen={() => onOpenSubagent(thread)}
        />
      ))}
    </Section>
  )
}

function Automations({
  rows,
  onOpen,
}: {
  rows: ReturnType<typeof automationActivityRows>
  onOpen: (() => void) | undefined
}) {
  const running = rows.filter((row) => row.running).length
  return (
    <Section title="Automations" detail={running > 0 ? `${running} running` : undefined} onOpenAll={onOpen}>
      {rows.slice(0, Math.max(shownRows, running)).map(({ key, name, detail, running: isRunning }) => (
        <Line
          key={key}
          icon={isRunning ? <DotGridSpinner className="size-icon-sm" /> : <Mark icon={iconRegistry.Workflow} />}
          title={name}
          detail={detail}
          onOpen={onOpen}
        />
      ))}
    </Section>
  )
}

const shownLogos = 5

function Integrations({ snapshot, onOpen }: { snapshot: ActivitySnapshot; onOpen: (() => void) | undefined }) {
  const list = snapshot.integrations ?? []
  if (list.length === 0) return null
  const names = list.map(({ name }) => name).join(', ')
  return (
    <div className="px-2 pb-1">
      <Line
        title="Integrations"
        tooltip={names}
        label={`Integrations, ${names}`}
        onOpen={onOpen}
        detail={
          <span aria-hidden className="flex items-center">
            {list.slice(0, shownLogos).map(({ toolkit }) => (
              <IntegrationProviderLogo
                key={toolkit}
                toolkit={toolkit}
                size="xs"
                className="-ms-1 size-5 rounded-full"
              />
            ))}
            {list.length > shownLogos && <span className="ms-1.5">+{list.length - shownLogos}</span>}
          </span>
        }
      />
    </div>
  )
}

const Mark = ({ icon }: { icon: IconComponent }) => <Icon icon={icon} size="sm" tone="muted" />

const Remark = ({ children }: { children: ReactNode }) => <p className="m-0 px-2 py-1 text-fg-muted">{children}</p>
