import { type ComponentType, type ReactNode, useEffect, useMemo, useSyncExternalStore } from 'react'
import type { InteractionKind } from '#shared/records/interaction-kinds.ts'
import { keptUnder } from '#ui/base/common/kept-state.ts'
import { lateComponent } from '#ui/base/common/late-component.tsx'
import { GeneralRequestCard, SummaryRequestCard } from './kinds/general/general-card.tsx'
import type { RequestActions, RequestCardProps } from './parts/card-props.ts'
import { type RequestHost, type RequestSlotProps, RequestSummary } from './request-host.tsx'
import { standingOf } from './standing.ts'
import type { InteractionEntry, InteractionStore } from './store/types.ts'
import './requests.css'

const connectionCard = lateComponent(
  async () => (await import('./kinds/accounts/connection-card.tsx')).AgentConnectionCard,
)

/** These have a card of their own. The others are answered with yes or no. */
const cards: { readonly [Kind in InteractionKind]?: ComponentType<never> } = {
  choice: lateComponent(async () => (await import('./kinds/choice/choice-card.tsx')).AgentChoiceCard),
  changes: lateComponent(async () => (await import('./kinds/changes/changes-card.tsx')).AgentChangesCard),
  form: lateComponent(async () => (await import('./kinds/form/form-card.tsx')).AgentFormCard),
  records: lateComponent(async () => (await import('./kinds/records/records-card.tsx')).AgentRecordsCard),
  skill_install: lateComponent(
    async () => (await import('./kinds/skills/skill-install-card.tsx')).AgentSkillInstallCard,
  ),
  slack_connect: lateComponent(
    async () => (await import('./kinds/accounts/slack-connect-card.tsx')).AgentSlackConnectCard,
  ),
  connection_connect: connectionCard,
  connection_enable: connectionCard,
}

type OwnCard = ComponentType<RequestCardProps & { fallback: ReactNode }>

/** The message has come, and the store is about to ask for the request. */
const unread: InteractionEntry = {
  interaction: null,
  loading: true,
  pending: false,
  uncertain: false,
  error: null,
  isStale: false,
  fieldErrors: null,
  answer: null,
}

/** The card of one request, as it stands in the store. */
export function InteractionCard({ host, ...props }: RequestSlotProps) {
  return host ? (
    <HostedCard host={host} {...props} />
  ) : (
    <SummaryRequestCard summary={props.summary} isHistorical={props.isHistorical ?? false} />
  )
}

type HostedProps = RequestSlotProps & { host: RequestHost }

function HostedCard(props: HostedProps) {
  const store = useSyncExternalStore(props.host.store.subscribe, props.host.store.getSnapshot)
  return store ? <ConnectedInteractionCard {...props} store={store} /> : <RequestSummary text={props.summary} />
}

function ConnectedInteractionCard({
  host,
  store,
  requestId,
  summary,
  isHistorical,
  onOpenLink,
  library,
}: HostedProps & { store: InteractionStore }) {
  const entry = useSyncExternalStore(store.subscribe, () => store.getSnapshot().entries.get(requestId)) ?? unread
  const actions = useMemo(
    (): RequestActions => ({
      decide: (decision) => store.decide(requestId, decision),
      retry: () => store.retry(requestId),
      refresh: () => store.refresh(requestId),
      signIn: () => host.authorizeConnection(() => store.connect(requestId)),
      writeMessage: () => host.writeMessage?.(),
      dismissError: () => store.dismissError(requestId),
      kept: keptUnder(`${requestId}:`, () => host.data?.unfinished),
    }),
    [host, store, requestId],
  )

  const { interaction } = entry
  const standing = standingOf(entry, isHistorical)
  const common = { entry, standing, actions }
  const isOver = interaction !== null && !standing.isOpen
  useEffect(() => {
    if (isOver) for (const name of ['fields', 'picks']) actions.kept.delete(name)
  }, [isOver, actions])
  const Card = interaction && (cards[interaction.kind] as OwnCard | undefined)
  const run = interaction?.kind === 'ostrel_run' ? interaction.response?.result : undefined
  return (
    <>
      {Card ? (
        <Card
          {...common}
          interaction={interaction}
          onOpenLink={onOpenLink}
          library={library}
          fallback={<RequestSummary text={summary} />}
        />
      ) : (
        <GeneralRequestCard {...common} summary={summary} />
      )}
      {run && host.renderOstrelRun?.(run, onOpenLink)}
    </>
  )
}
