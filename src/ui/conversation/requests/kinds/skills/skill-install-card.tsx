import { useId } from 'react'
import type { InteractionResults } from '#shared/records/interaction-response.ts'
import type { Skill, SkillResult } from '#shared/records/skill-bundle.ts'
import { Icon } from '#ui/base/kit/icon.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { CollapsiblePanel, CollapsibleRoot, CollapsibleTrigger } from '#ui/base/kit/collapsible.tsx'
import { CardFold, FoldChevron } from '../../../cards/frame/card-fold.tsx'
import { linkClicks } from '../../../cards/frame/card-link.tsx'
import { CardChoiceGroup, CardChoiceMark } from '../../../cards/kit/choices.tsx'
import { CardButtonRow, CardFooter, CardStatusLine } from '../../../cards/kit/footer.tsx'
import { CardIcon } from '../../../cards/kit/icon.tsx'
import { CardPill } from '../../../cards/kit/marks.tsx'
import { CardBody, CardSubheading, CardSurface, CardTitle, newWindow } from '../../../cards/kit/surface.tsx'
import type { RequestCardProps } from '../../parts/card-props.ts'
import { inOrder, keepPicks, lastPicks, sentPicks } from '../../parts/keep-picks.ts'
import { RecoveryButtons, RequestProblem } from '../../parts/recovery.tsx'
import { CancelButton, RequestButton } from '../../parts/request-button.tsx'
import { chosenNote } from '../../parts/response-texts.ts'
import { useAnswering } from '../../parts/use-answering.ts'
import { usePicks } from '../../parts/use-picks.ts'
import './skills.css'

type SkillProps = RequestCardProps<'skill_install'>

const resultsOf = ({ response }: SkillProps['interaction']): readonly SkillResult[] | undefined =>
  (response?.result as InteractionResults['skill_install'] | undefined)?.skills

const installLabel = ({ length }: readonly string[]) => `Install ${length} ${length === 1 ? 'skill' : 'skills'}`

function describe({ interaction, standing, entry }: SkillProps): string {
  const { response, status, capabilities } = interaction
  if (resultsOf(interaction)) return 'Installation finished. Results are shown beside each selected skill.'
  if (status === 'processing') return 'Installing the selected skills…'
  if (status === 'failed') return 'Installation could not be confirmed. Ask the agent for a new review.'
  if (response)
    return response.answer.confirmed
      ? 'Selection saved. Waiting for installation results.'
      : 'Declined. No skills were installed.'
  if (status === 'cancelled') return 'Cancelled. No skills were installed.'
  if (status === 'expired') return 'Expired. Ask the agent for a new skill review.'
  if (!standing.isLive) return 'Historical view · read only'
  if (entry.pending) return 'Saving your selection…'
  if (entry.uncertain) {
    const chosen = chosenNote(entry, { confirm: installLabel(lastPicks(entry) ?? []) })
    return `Your decision is unconfirmed. Check status or retry the same selection. ${chosen}`
  }
  if (!capabilities.can_respond) return 'You need permission to manage this agent to install skills.'
  return 'Review third-party instructions before installing. Nothing has been installed.'
}

/** The agent offers skills that somebody else wrote. The person reads them and picks. */
export function AgentSkillInstallCard(props: SkillProps) {
  const { interaction, entry, standing, actions, onOpenLink } = props
  const { title, description, shared_by, skill_bundle } = interaction.payload
  const { source, skills } = skill_bundle
  const titleId = useId()
  const own = usePicks(
    props,
    () => lastPicks(entry) ?? skills.filter(({ selected }) => selected).map(({ name }) => name),
  )
  const answering = useAnswering(props, ({ skill_bundle: before }) => {
    own.setPicks(keepPicks(own.picks, before.skills, skills, ({ name }) => name))
    return true
  })
  const names = skills.map(({ name }) => name)
  const picks = inOrder(interaction.response?.answer.selected_skills ?? sentPicks(entry) ?? own.picks, names)
  const results = resultsOf(interaction)
  return (
    <CardSurface
      ref={answering.card}
      aria-labelledby={titleId}
      aria-busy={standing.isSending || interaction.status === 'processing' || undefined}
      onClick={linkClicks(onOpenLink)}
    >
      <header className="card-head">
        <span className="card-tile" data-asking={standing.isAsking || undefined}>
          <Icon icon={iconRegistry.Boxes} />
        </span>
        <span className="card-from">
          {shared_by && (
            <>
              <span title={shared_by.name}>Shared by @{shared_by.slug}</span> ·{' '}
            </>
          )}
          {source.repository} · This agent only
        </span>
        <a href={source.url} {...newWindow} className="card-open">
          Revision {source.revision.slice(0, 7)}
          <CardIcon name="out" size={12} />
        </a>
      </header>
      <CardTitle id={titleId}>{title}</CardTitle>
      {description && <CardSubheading>{description}</CardSubheading>}
      <CardBody>
        <CardChoiceGroup
          multiple
          value={picks}
          disabled={!standing.mayRespond}
          aria-label="Skills to install"
          onValueChange={(values) => {
            own.pick(inOrder(values, names))
            answering.goOn()
          }}
        >
          <ul>
            {skills.map((skill) => (
              <SkillRow key={skill.name} skill={skill} result={results?.find(({ name }) => name === skill.name)} />
            ))}
          </ul>
        </CardChoiceGroup>
      </CardBody>
      <CardFooter className="request-foot">
        <RequestProblem {...{ entry, answering }} />
        <CardStatusLine>{describe(props)}</CardStatusLine>
        <CardButtonRow>
          {standing.mayCancel && <CancelButton answering={answering} actions={actions} />}
          <RecoveryButtons
            {...{ entry, standing, actions, answering }}
            retryLabel="Retry same selection"
            isWaiting={interaction.status === 'processing'}
          />
          {standing.mayRespond && (
            <RequestButton
              isEnabled={picks.length > 0}
              onPress={() =>
                answering.run(() => actions.decide({ operation: 'respond', confirmed: true, choices: picks }))
              }
            >
              {installLabel(picks)}
            </RequestButton>
          )}
        </CardButtonRow>
      </CardFooter>
    </CardSurface>
  )
}

function SkillRow({
  skill: { name, description, content, files },
  result,
}: {
  skill: Skill
  result: SkillResult | undefined
}) {
  const id = useId()
  return (
    <li>
      <CollapsibleRoot className="skill-row">
        <CardChoiceMark multiple value={name} label={name} describedBy={id} />
        <div className="skill-text">
          <p className="card-mono">{name}</p>
          <p id={id} className="card-muted">
            {description}
          </p>
          {result?.error && <p className="card-bad">{result.error}</p>}
        </div>
        {result && (
          <CardPill tone={result.status === 'installed' ? 'green' : 'red'}>
            {result.status === 'installed' ? 'Installed' : 'Not installed'}
          </CardPill>
        )}
        <CollapsibleTrigger variant="plain" className="card-button card-button-sm card-button-quiet">
          Review <span className="sr-only">{name}</span>
          <FoldChevron />
        </CollapsibleTrigger>
        <CollapsiblePanel timing="transcript" className="skill-panel">
          <h4>Instructions · SKILL.md</h4>
          <pre tabIndex={0} role="region" aria-label={`${name} instructions`}>
            {content}
          </pre>
          {files.length > 0 && (
            <>
              <h4>Included files ({files.length})</h4>
              {files.map((file) => (
                <CardFold
                  key={file.path}
                  summary={<span className="card-mono">{file.path}</span>}
                  className="change-fold"
                >
                  <pre tabIndex={0} role="region" aria-label={`${name} ${file.path}`} className="skill-file">
                    {file.content}
                  </pre>
                </CardFold>
              ))}
            </>
          )}
        </CollapsiblePanel>
      </CollapsibleRoot>
    </li>
  )
}
