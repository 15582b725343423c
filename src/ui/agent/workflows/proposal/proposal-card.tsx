import { useMemo } from 'react'
import { onFirstClick } from '#ui/base/common/first-click.ts'
import { useMinuteClock } from '#ui/base/common/minute-clock.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Icon } from '#ui/base/kit/icon.tsx'
import { Check, CircleAlert, Play, TriangleAlert } from '#ui/base/kit/icons/registry.ts'
import { Text } from '#ui/base/kit/text.tsx'
import type { WorkflowProposal } from '#ui/state/api/workflow-records.ts'
import type { WorkflowProposalState } from '#ui/state/conversation/proposal-store.ts'
import { proposalTitle } from '../model/names.ts'
import { type AssetUrl, WorkflowStepRows } from '../run/step-rows.tsx'
import { capitalized, runLimitTexts } from '../texts/origins.ts'
import { describeProposalStart } from '../texts/schedule-words.ts'
import { type ProposalCardState, proposalCardState } from './card-state.ts'
import { ProposalModelPicker } from './model-picker.tsx'
import { buildProposalRows } from './rows.ts'
import { ProposalStartChip } from './start-chip.tsx'

export interface WorkflowProposalCardProps extends Pick<WorkflowProposalState, 'saving' | 'revising' | 'saveError'> {
  proposal: WorkflowProposal
  onSave: (proposal: WorkflowProposal) => void
  onRevise: (proposal: WorkflowProposal, model: string, reasoning: string | null) => void
  assetUrl: AssetUrl
}

/** A workflow that an agent proposes, to be read before it is saved. */
export function WorkflowProposalCard({ proposal, onSave, onRevise, assetUrl, ...changes }: WorkflowProposalCardProps) {
  const now = useMinuteClock()
  const { rows, models, isComplete } = useMemo(() => buildProposalRows(proposal), [proposal])
  const { canRevise, notice, button, footer } = proposalCardState(proposal, isComplete, changes, now)
  const title = proposalTitle(proposal)
  const { definition, starts, agent_steps: agentSteps } = proposal
  const { description } = definition
  const limits = starts ? capitalized(runLimitTexts(starts).join(' · ')) : ''
  return (
    <section
      aria-label={`Proposed workflow ${title}`}
      className="flex w-full flex-col rounded-xl border border-line bg-raised px-4 py-3.5 text-fg"
    >
      <Text as="h3" size="heading" weight="semibold" breakWords>
        {title}
      </Text>
      {typeof description === 'string' && description && (
        <Text as="p" tone="muted" breakWords>
          {description}
        </Text>
      )}
      {starts && (
        <div className="mt-3 flex flex-wrap items-center gap-x-3 gap-y-1">
          <ProposalStartChip start={describeProposalStart(starts)} assetUrl={assetUrl} />
          {limits && (
            <Text size="sm" tone="muted">
              {limits}
            </Text>
          )}
        </div>
      )}
      {starts && rows.length > 0 && <span aria-hidden className="ms-4 h-3 w-px bg-line-control" />}
      {rows.length > 0 && (
        <div className={mergeClassNames(!starts && 'mt-3')}>
          <WorkflowStepRows rows={rows} assetUrl={assetUrl} />
        </div>
      )}
      {((canRevise && agentSteps) || models) && (
        <div className="mt-4 border-t border-line-soft pt-3">
          {canRevise && agentSteps ? (
            <ProposalModelPicker
              proposal={proposal}
              agentSteps={agentSteps}
              disabled={changes.saving || changes.revising}
              onChange={(model, reasoning) => onRevise(proposal, model, reasoning)}
            />
          ) : (
            <Text as="p" tone="muted" className="text-ui-compact">
              Uses {models}
            </Text>
          )}
        </div>
      )}
      {notice && (
        <p
          role={notice.text === changes.saveError ? 'alert' : undefined}
          className={mergeClassNames(
            'm-0 mt-3 flex gap-2 text-ui-compact wrap-anywhere',
            notice.tone === 'danger' ? 'text-tone-danger' : 'text-tone-warning',
          )}
        >
          <span className="flex h-[1lh] items-center">
            <Icon icon={notice.tone === 'danger' ? CircleAlert : TriangleAlert} size="sm" />
          </span>
          {notice.text}
        </p>
      )}
      {button && <SaveButton button={button} onClick={() => onSave(proposal)} />}
      {footer.length > 0 && (
        <Text as="p" role="status" size="sm" tone="muted" align="center" breakWords className="mt-2">
          {footer.map(({ text, title: full }, index) => (
            <span key={text} title={full}>
              {index > 0 && ' · '}
              {text}
            </span>
          ))}
        </Text>
      )}
    </section>
  )
}

const buttonIcons = { start: Play, warning: TriangleAlert, check: Check }
/** Where nothing is left to press, the button says how things stand, and that has to be readable. */
const buttonLooks = {
  primary: '',
  done: 'text-tone-success data-disabled:opacity-100',
  stuck: 'text-tone-warning data-disabled:opacity-100',
}

/** It stays in its place, so that the keyboard does too. */
function SaveButton({
  button: { label, icon, look, disabled },
  onClick,
}: {
  button: NonNullable<ProposalCardState['button']>
  onClick: () => void
}) {
  return (
    <Button
      block
      size="lg"
      variant={look === 'primary' ? 'primary' : 'secondary'}
      icon={icon ? buttonIcons[icon] : undefined}
      disabled={disabled}
      focusableWhenDisabled
      className={mergeClassNames('mt-3', buttonLooks[look])}
      // Once saved, the same button turns the workflow on, which a double click must not do too.
      onClick={onFirstClick(onClick)}
    >
      {label}
    </Button>
  )
}
