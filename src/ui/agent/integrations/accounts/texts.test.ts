import { expect, test } from 'vitest'
import type { AppConnection } from '#ui/state/api/records.ts'
import { accessExplanation, connectionDetail, connectionStatusDetail } from './texts.ts'

const account = (changes: Partial<AppConnection>): AppConnection => ({
  id: 'agent_connection_1',
  toolkit: 'notion',
  name: 'Notion',
  status: 'active',
  ownership: 'organization',
  ...changes,
})

const mine = { ownership: 'personal', connected_by_you: true, enabled: true, access: 'on' }
const label = { provider_identity: { status: 'verified', account_label: 'ada@tern.example' } }
const unverified = { provider_identity: { status: 'claimed', account_label: 'ada@tern.example' } }

test.each<[Partial<AppConnection>, string, string]>([
  [{ access: 'paused' }, 'Turned off by an admin · Team account', 'An admin turned the team’s Notion off for every'],
  [{ ...mine, ...unverified }, 'Your account, for everyone', 'Ledger uses your Notion. Anyone who chats'],
  [{ ...mine, ...label }, 'Your account, for everyone · ada@tern.example', 'Ledger uses ada@tern.example’s Notion.'],
  [
    { access: 'off', connected_by: 'Ines' },
    'Team account · Ines’s sign-in',
    'Turn it on to let Ledger use Ines’s Notion.',
  ],
  [{ access: 'not_allowed' }, 'Your org allows team accounts only', 'Your org lets shared agents use only team'],
])('an account that works says whose it is: %o', (changes, detail, note) => {
  const connection = account(changes)
  expect(connectionDetail(connection, false)).toBe(detail)
  expect(accessExplanation(connection, 'Ledger')).toContain(note)
})

test.each<[Partial<AppConnection>, string]>([
  [{ status: 'expired' }, 'The team’s sign-in expired · Ask an admin'],
  [{ status: 'expired', can_reconnect: true }, 'The team’s sign-in expired'],
  [{ status: 'revoked', ownership: 'personal', connected_by: 'Ines' }, 'Ines’s sign-in was disconnected · Ask Ines'],
  [{ status: 'error' }, 'Sign-in didn’t finish'],
  [{ status: 'pending' }, 'Finish in your browser'],
])('an account that does not work says who can mend it: %o', (changes, detail) => {
  expect(connectionStatusDetail(account(changes), 'Finish in your browser')).toBe(detail)
})
