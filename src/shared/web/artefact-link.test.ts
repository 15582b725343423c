import { expect, test } from 'vitest'
import { parseArtefactLink } from './artefact-link.ts'

const origin = 'https://service.example'

test.each([
  ['/tern/artefacts/storm-days', { organization: 'tern', reference: 'storm-days' }],
  ['/tern/artefacts/a_1/?version=3&file=b.md', { organization: 'tern', reference: 'a_1', version: 3, file: 'b.md' }],
  ['/tern/artefacts/a?version=03', null],
  ['/tern/artefacts/a/b', null],
  ['/Tern/artefacts/a', null],
  ['/tern/agents/a', null],
])('reads the published page that %s names', (path, link) => {
  expect(parseArtefactLink(origin + path, origin)).toEqual(link)
})

test.each(['https://elsewhere.example/tern/artefacts/a', 'https://ada:1@service.example/tern/artefacts/a', 'a'])(
  'leaves %s to the browser',
  (address) => expect(parseArtefactLink(address, origin)).toBeNull(),
)
