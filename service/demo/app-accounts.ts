import type { AppAccount } from '../workspace.ts'

type Changes = Partial<AppAccount>

const appAccount = (toolkit: string, name: string, label: string | null, changes: Changes = {}): AppAccount => ({
  id: `agent_connection_${toolkit}`,
  toolkit,
  name,
  status: 'active',
  ownership: 'organization',
  owner: { id: 'usr_ada', name: 'Ada Holm' },
  label,
  paused: false,
  signIn: null,
  ...changes,
})

const ines = { id: 'usr_ines', name: 'Ines Falk' }

export const ternAccounts = (): AppAccount[] => [
  appAccount('github', 'GitHub', 'tern'),
  appAccount('stripe', 'Stripe', 'Tern Ferries'),
  appAccount('slack', 'Slack', 'tern.example'),
  appAccount('gmail', 'Gmail', null, { status: 'pending' }),
  appAccount('googlesheets', 'Google Sheets', 'ada@tern.example', { ownership: 'personal' }),
  appAccount('jira', 'Jira', 'ines@tern.example', { status: 'expired', owner: ines }),
  appAccount('sentry', 'Sentry', null, { paused: true }),
]

export const studioAccounts = (): AppAccount[] => [
  appAccount('gmail', 'Gmail', 'books@lantern.example', { id: 'agent_connection_studio_gmail', owner: ines }),
]
