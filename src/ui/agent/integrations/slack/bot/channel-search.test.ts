import { expect, test, vi } from 'vitest'
import { TavApiError } from '#shared/api-error.ts'
import type { SlackChannel, SlackChannelsPage } from '#ui/state/api/channel-records.ts'
import { type ChannelQuery, createChannelSearch } from './channel-search.ts'

const channel = (name: string): SlackChannel => ({
  id: name,
  name,
  is_member: true,
  is_private: false,
  is_slack_connect: false,
  published: false,
})

const page = (names: string, next?: string): SlackChannelsPage => ({
  channels: names.split(' ').filter(Boolean).map(channel),
  ...(next && { next_cursor: next }),
})

/** Slack's answers by cursor. An error is an answer too. */
function createSlack(answers: Record<string, SlackChannelsPage | Error>) {
  const asked: ChannelQuery[] = []
  vi.useFakeTimers()
  const search = createChannelSearch(async (query) => {
    asked.push(query)
    const answer = answers[query.cursor ?? 'first']!
    if (answer instanceof Error) throw answer
    return answer
  })
  const state = () => {
    const { channels, hasMore, error } = search.getSnapshot()
    return [channels.map(({ name }) => name).join(' '), hasMore, error]
  }
  return { search, asked, state, pass: (ms: number) => vi.advanceTimersByTimeAsync(ms) }
}

const limited = (seconds: number) =>
  new TavApiError('Too many requests', { status: 429, body: { retry_after_seconds: seconds } })

test.each<[string, Record<string, SlackChannelsPage | Error>, unknown[], number]>([
  ['skips empty pages', { first: page('', 'b'), b: page('', 'c'), c: page('crew', 'd') }, ['crew', true, null], 3],
  [
    'ends when pages go round',
    { first: page('', 'b'), b: page('', 'c'), c: page('', 'b') },
    ['', true, 'Slack repeated a channel page. Refresh channels to try again.'],
    3,
  ],
  ['says what went wrong', { first: new Error('Slack is away.') }, ['', false, 'Slack is away.'], 1],
])('%s', async (_, answers, state, requests) => {
  const slack = createSlack(answers)
  slack.search.open()
  await slack.pass(0)
  expect(slack.state()).toEqual(state)
  expect(slack.asked).toHaveLength(requests)
})

test('quick typing asks once, and one page takes the place of the other', async () => {
  const slack = createSlack({ first: page('crew', 'b'), b: page('crates') })
  for (const text of ['c', 'cr', 'cre']) {
    slack.search.find(text)
    await slack.pass(100)
  }
  await slack.pass(250)
  expect(slack.asked.map(({ q }) => q)).toEqual(['cre'])
  slack.search.more()
  await slack.pass(0)
  expect(slack.state()).toEqual(['crates', false, null])
})

test('Slack is left alone for as long as it asks', async () => {
  const answers: Record<string, SlackChannelsPage | Error> = { first: limited(60) }
  const slack = createSlack(answers)
  slack.search.open()
  await slack.pass(0)
  expect(slack.state()[2]).toBe('Slack is limiting channel requests. Try again in 60 seconds.')
  answers.first = page('crew')
  slack.search.retry()
  slack.search.refresh()
  await slack.pass(59_000)
  expect(slack.asked).toHaveLength(1)
  await slack.pass(1000)
  slack.search.refresh()
  await slack.pass(0)
  expect(slack.state()).toEqual(['crew', false, null])
  expect(slack.asked[1]).toMatchObject({ refresh: true })
})
