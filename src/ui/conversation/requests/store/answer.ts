import { recordsSelection } from '#shared/records/cards/records.ts'
import { changesSelection } from '#shared/records/changes.ts'
import { choiceSelection } from '#shared/records/choice.ts'
import type { InteractionAnswer } from '#shared/records/interaction-response.ts'
import type { Interaction } from '#shared/records/interaction.ts'
import { skillNameList } from '#shared/records/skill-bundle.ts'
import type { Decision } from './types.ts'

type Response = Extract<Decision, { operation: 'respond' }>

/** The answer as it is sent, or null when the request does not allow it. */
export function buildAnswer(interaction: Interaction, decision: Response): InteractionAnswer | null {
  const { confirmed, choices: chosen = [], draft, alwaysAllow } = decision
  const action = confirmed ? decision.action : undefined
  switch (interaction.kind) {
    case 'skill_install': {
      const selected_skills = skillNameList(chosen)
      return selected_skills && selected_skills.length > 0 === confirmed ? { confirmed, selected_skills } : null
    }
    case 'choice': {
      const choices = choiceSelection(chosen, interaction.payload.choice, confirmed)
      return choices && { confirmed, choices }
    }
    case 'records': {
      const { records } = interaction.payload
      const found = (confirmed && records.actions.find(({ id }) => id === action)) || null
      const choices = recordsSelection(chosen, records, found, confirmed)
      return choices && { confirmed, ...(found && { action: found.id }), choices }
    }
    case 'changes': {
      const choices = changesSelection(chosen, interaction.payload.changes, action ?? null, confirmed)
      const isAllowed = action !== undefined && alwaysAllow && interaction.capabilities.can_always_allow
      return (
        choices && {
          confirmed,
          ...(action !== undefined && { action }),
          ...(isAllowed && { always_allow: true }),
          choices,
        }
      )
    }
    case 'form':
      // Whether the values are right is for the service to say, field by field.
      return confirmed
        ? { confirmed, ...(action !== undefined && { action }), choices: [...chosen], ...draft }
        : { confirmed, choices: [] }
    default:
      return { confirmed }
  }
}
