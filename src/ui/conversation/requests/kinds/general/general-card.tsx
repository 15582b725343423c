import { useId } from 'react'
import type { Interaction } from '#shared/records/interaction.ts'
import { Icon, type IconSource } from '#ui/base/kit/icon.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { CardButtonRow, CardFooter, CardStatusLine } from '../../../cards/kit/footer.tsx'
import { CardBody, CardSurface, CardTitle } from '../../../cards/kit/surface.tsx'
import type { RequestCardProps } from '../../parts/card-props.ts'
import { CancelButton, RequestButton } from '../../parts/request-button.tsx'
import { RecoveryButtons, RequestProblem } from '../../parts/recovery.tsx'
import { AgentRequestDetails } from '../../parts/request-details.tsx'
import { useAnswering } from '../../parts/use-answering.ts'
import { AgentCreationSettings } from './creation-settings.tsx'
import { RequestBody } from './request-body.tsx'
import { describeRequest, wordingOf } from './wording.ts'

const icons: { [Kind in Interaction['kind']]?: IconSource } = {
  repository_access: iconRegistry.FolderGit2,
  agent_create: iconRegistry.UserRound,
  agent_archive: iconRegistry.Archive,
  slack_message: iconRegistry.Slack,
  ostrel_run: iconRegistry.Box,
  ostrel_project_access: iconRegistry.Box,
  ostrel_deep_scan: iconRegistry.RadioTower,
}

function titleOf(interaction: Interaction): string {
  if (interaction.kind !== 'agent_archive') return interaction.payload.title
  const { name, slug } = interaction.payload.agent
  return `Archive ${name} (@${slug})?`
}

type GeneralCardProps = Omit<RequestCardProps, 'interaction' | 'library' | 'onOpenLink'> & {
  /** What the message says about the request. */
  summary: string
}

/** Shows every request that is answered with yes or no, and those that cannot be shown yet. */
export function GeneralRequestCard(props: GeneralCardProps) {
  const { summary, entry, standing, actions } = props
  const { interaction } = entry
  const titleId = useId()
  const answering = useAnswering({ ...props, interaction })
  const { label, status } = describeRequest(entry, standing)
  const { confirm, decline = 'Decline', isDangerous } = wordingOf(interaction)
  const isUndecided = interaction?.response === null && ['awaiting_input', 'processing'].includes(interaction.status)
  const respond = (confirmed: boolean) => () => answering.run(() => actions.decide({ operation: 'respond', confirmed }))
  return (
    <CardSurface
      ref={answering.card}
      aria-labelledby={titleId}
      aria-busy={standing.isSending || entry.loading || undefined}
    >
      <RequestHeader interaction={interaction} label={label} isAsking={standing.isAsking} />
      <CardTitle id={titleId}>{interaction ? titleOf(interaction) : summary}</CardTitle>
      {interaction && <DescribedBody interaction={interaction} />}
      <CardFooter className="request-foot">
        <RequestProblem {...{ entry, answering }} />
        <CardStatusLine>{status}</CardStatusLine>
        <CardButtonRow>
          {standing.mayRespond && (
            <>
              <RequestButton variant="quiet" isEnabled onPress={respond(false)}>
                {decline}
              </RequestButton>
              <RequestButton variant={isDangerous ? 'danger' : 'default'} isEnabled onPress={respond(true)}>
                {confirm}
              </RequestButton>
            </>
          )}
          {!standing.mayRespond && standing.mayCancel && (
            <CancelButton answering={answering} actions={actions}>
              Cancel request
            </CancelButton>
          )}
          <RecoveryButtons
            {...{ entry, standing, actions, answering }}
            isWaiting={isUndecided && !standing.mayRespond && !standing.mayCancel}
          />
        </CardButtonRow>
      </CardFooter>
      {interaction && (
        <AgentRequestDetails interaction={interaction}>
          {interaction.kind === 'agent_create' && <AgentCreationSettings settings={interaction.payload.new_agent} />}
        </AgentRequestDetails>
      )}
    </CardSurface>
  )
}

function RequestHeader({
  interaction,
  label,
  isAsking,
}: {
  interaction: Interaction | null
  label: string
  isAsking: boolean
}) {
  return (
    <header className="card-head">
      <span className="card-tile" data-asking={isAsking || undefined}>
        <Icon icon={(interaction && icons[interaction.kind]) ?? iconRegistry.MessageCircleQuestion} />
      </span>
      <span className="card-from">{label}</span>
    </header>
  )
}

function DescribedBody({ interaction }: { interaction: Interaction }) {
  const { kind, payload } = interaction
  const description = kind === 'agent_archive' ? '' : payload.description
  if (!description && (kind === 'confirmation' || kind === 'agent_archive')) return null
  return (
    <CardBody className="request-body">
      {description &&
        (kind === 'slack_message' ? (
          <blockquote>{description}</blockquote>
        ) : (
          <p className="whitespace-pre-line">{description}</p>
        ))}
      <RequestBody interaction={interaction} />
    </CardBody>
  )
}

/** A request whose answers belong to another place, such as the conversation that this one began from. */
export function SummaryRequestCard({ summary, isHistorical }: { summary: string; isHistorical: boolean }) {
  const titleId = useId()
  return (
    <CardSurface aria-labelledby={titleId}>
      <RequestHeader interaction={null} label="Agent request" isAsking={false} />
      <CardTitle id={titleId}>{summary}</CardTitle>
      <CardFooter className="request-foot">
        <CardStatusLine>
          {isHistorical ? 'Historical view · read only' : 'Open in the main Agents chat to respond.'}
        </CardStatusLine>
      </CardFooter>
    </CardSurface>
  )
}
