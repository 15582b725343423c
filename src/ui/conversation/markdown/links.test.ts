import { expect, test } from 'vitest'
import { parseAgentLibraryLink } from '#ui/state/api/library-link.ts'
import { parseAppLink, parsePullRequestLink } from './links.ts'

const pull = 'https://github.com/tern/booking/pull/482'

test.each([
  [pull, 'PR #482', undefined],
  [pull, 'Tern/Booking#482', undefined],
  [pull, pull, undefined],
  [`${pull}/files`, 'Fix login', 'Fix login'],
  [`${pull}/`, ' Fix login ', 'Fix login'],
])('the pull request %s with the text "%s"', (href, text, title) => {
  const link = parsePullRequestLink(href, text)
  expect(link).toMatchObject({ owner: 'tern', repo: 'booking', number: '482', url: pull })
  expect(link?.title).toBe(title)
})

test.each([
  'http://github.com/tern/booking/pull/482',
  'https://github.com:8443/tern/booking/pull/482',
  'https://ada@github.com/tern/booking/pull/482',
  'https://github.com.evil.example/tern/booking/pull/482',
  'https://github.com/tern/booking/pulls/482',
  'https://github.com/tern/booking/pull/482x',
])('%s is no pull request', (href) => {
  expect(parsePullRequestLink(href, '')).toBeNull()
})

test.each([
  ['https://crew-rota.tern.sites.quillmar.example/week', 'The rota', 'The rota'],
  [
    'https://crew-rota.tern.sites.quillmar.example/week',
    'https://crew-rota.tern.sites.quillmar.example/week',
    'Crew rota',
  ],
  ['https://crew-rota.tern.sites.quillmar.example/', undefined, 'Crew rota'],
  ['https://tern.sites.quillmar.example/', 'Tern', undefined],
  ['https://a.-b.sites.quillmar.example/', 'B', undefined],
  ['http://crew-rota.tern.sites.quillmar.example/', 'The rota', undefined],
])('the app %s with the text "%s" is called %s', (href, text, name) => {
  expect(parseAppLink(href, text)?.name).toBe(name)
})

const library = { organizationId: 'org 1', agentId: 'agent_1', origins: ['https://app.quillmar.example'] }
const file = '/api/v1/organizations/org%201/agents/agent_1/orlet/library/file_9/download'

test.each([
  [file, 'file_9'],
  [`${file}?inline=1#top`, 'file_9'],
  [`https://app.quillmar.example${file}`, 'file_9'],
  [file.replace('orlet', 'brannek'), 'file_9'],
  [`${file}/`, null],
  [`https://evil.example${file}`, null],
  [`//evil.example${file}`, null],
  [`https://ada@app.quillmar.example${file}`, null],
  [file.slice(1), null],
  [file.replace('agent_1', 'agent_2'), null],
  [file.replace('file_9', 'a/b'), null],
])('%s leads to the library file %s', (href, id) => {
  expect(parseAgentLibraryLink(href, library)).toBe(id)
})
