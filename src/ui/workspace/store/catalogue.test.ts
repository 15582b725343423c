import { expect, test } from 'vitest'
import type { AppConnectionsPage } from '#ui/state/api/records.ts'
import { createStoreSearch, type StoreSection } from './catalogue.ts'

const page: AppConnectionsPage = {
  catalog: [
    { toolkit: 'github', name: 'GitHub', catalog_section: 'developer_tools_devops', certification: 'preview' },
    { toolkit: 'jira', name: 'Jira', catalog_section: 'unheard_of', certification: 'preview' },
    { toolkit: 'googlesheets', name: 'Google Sheets', certification: 'preview' },
    { toolkit: 'constructor', name: 'Constructor', catalog_section: 'education' },
  ],
  connections: [
    { id: 'agent_connection_1', toolkit: 'jira', name: 'Harbour board', status: 'active' },
    { id: 'agent_connection_2', toolkit: 'mcp_1', name: 'Tides', status: 'pending' },
  ],
  connected_counts: { jira: 1 },
}

const keysOf = ({ key, cards }: StoreSection) => [
  key,
  ...cards.map((card) => (card.kind === 'app' ? card.entry.toolkit : card.app.key)),
]

test.each([
  [
    '',
    [
      ['quillmar', 'slack', 'github', 'gitlab'],
      ['connected', 'jira', 'mcp_1'],
      ['popular', 'googlesheets', 'jira'],
    ],
    [
      ['developer_tools_devops', 'github'],
      ['education', 'constructor'],
      ['apps', 'jira', 'googlesheets'],
    ],
  ],
  ['git', [['quillmar', 'github', 'gitlab']], [['developer_tools_devops', 'github']]],
  // By the name that somebody gave to the account.
  [' board HARBOUR', [['connected', 'jira']], [['apps', 'jira']]],
  ['tides', [['connected', 'mcp_1']], []],
  ['nothing of it', [], []],
])('finds "%s"', (search, lead, categories) => {
  const found = createStoreSearch(page)(search)
  expect(found.lead.map(keysOf)).toEqual(lead)
  expect(found.categories.map(keysOf)).toEqual(categories)
})
