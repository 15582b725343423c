import { type Agent, type Conversation, isActive } from '../workspace.ts'

const cards: Readonly<Record<string, object>> = {
  agent_ledger: {
    type: 'status',
    text: 'Which exchange rate applies to the May refunds? Eight guests paid in kronor before the rate changed on 14 May: booking day as in April (€2,106.40), or refund day (€2,202.80).',
    checks: [
      { state: 'passed', label: '318 of 326 refunds matched to the bank' },
      { state: 'passed', label: 'Report drafted for the accountant' },
      { state: 'waiting_for_you', label: 'Rate for the last 8 refunds' },
    ],
  },
  agent_front_desk: {
    type: 'checklist',
    text: 'Two guests need a person before Friday.',
    actions: ['Confirm cabin 214 for Marta Lind', 'Allow Jon Berg’s dog, 3 kg above the rule'],
  },
  agent_juniper: {
    type: 'diff/link',
    text: 'The fix is ready: phones ask for one sailing at a time, 2.9 s faster.',
    link: { url: 'https://github.com/tern/booking/pull/412', label: 'Ask for one sailing at a time' },
  },
}

/** What the service would sum up of a conversation. */
export function cardOf(agent: Agent, conversation: Conversation): object {
  const own = conversation.parentId === null ? cards[agent.id] : undefined
  if (own) return own
  if (agent.setupError && conversation.parentId === null)
    return {
      type: 'status',
      text: agent.setupError,
      checks: [{ state: 'failed', label: 'Sign in to the harbour system' }],
    }
  const last = conversation.messages.findLast(({ text }) => text.trim() !== '')?.text ?? ''
  const words = last.replaceAll(/[*_#`|]/g, '').replaceAll(/\s+/g, ' ')
  const text = words.length > 280 ? `${words.slice(0, 280).trimEnd()}…` : words
  return { type: 'text', text: isActive(conversation.active) ? `Working on it. ${text}` : text }
}
