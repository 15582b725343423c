import { expect, test } from 'vitest'
import { type AnalyticsEvent, filterAnalyticsEvent } from './analytics-events.ts'
import { withoutAddresses } from './clean-recording.ts'

const page = 'https://quillmar.example/desktop'
const filter = (event: string, properties: object, more: object = {}) =>
  filterAnalyticsEvent({ event, properties, ...more } as AnalyticsEvent, page)

test('what a person does with local agents leaves with nothing but who and how', () => {
  const properties = { distinct_id: 'p', token: 't', provider: 'codex', prompt: 'secret', $current_url: 'x' }
  const event = filter('local_message_sent', properties, { $set: { name: 'Ada' } })
  const kept = { distinct_id: 'p', token: 't', surface: 'desktop', internal_user: false }
  expect(event).toEqual({ event: 'local_message_sent', properties: { ...kept, provider: 'codex' } })
  expect(filter('local_message_sent', { ...properties, provider: 'other' })?.properties).toEqual(kept)
  expect(filter('local_message_sent', { provider: 'codex' })).toBeNull()
  expect(filter('$pageview', properties)).toBeNull()
  expect(filter('$identify', { ...properties, $referrer: 'https://a.example' })?.properties).not.toHaveProperty(
    '$referrer',
  )
})

const secret = 'https://files.example/secret.png'

test('a recording leaves without any text or address', () => {
  const attributes = { class: 'card', title: 'secret', src: secret, style: `background: URL( "${secret}" )` }
  const node = {
    type: 2,
    tagName: 'div',
    attributes,
    childNodes: [
      { type: 3, textContent: 'secret plan' },
      { type: 3, isStyle: true, textContent: `@import "${secret}"; a { background: url(${secret}) } b { color: red }` },
    ],
  }
  const change = (source: number, data: object) => ({ type: 3, data: { source, ...data } })
  const entries = [
    { type: 4, data: { href: secret, width: 800 } },
    { type: 2, data: { node } },
    change(0, {
      texts: [{ id: 1, value: 'secret' }],
      attributes: [{ id: 1, attributes: { href: secret, style: { background: [`url('${secret}')`, 'important'] } } }],
      adds: [{ parentId: 1, node }],
    }),
    change(5, { text: 'secret', id: 3 }),
    change(8, { adds: [{ rule: `a { background: url(${secret}) }` }] }),
    change(10, { family: 'Geist', fontSource: `url(${secret})` }),
    change(13, { set: { property: 'background', value: `url("${secret}")` } }),
    change(15, { styles: [{ rules: [{ rule: `@font-face { src: url(${secret}) }` }] }] }),
  ]
  const dropped = [
    { type: 5, data: { payload: 'secret' } },
    { type: 6 },
    change(7, {}),
    change(9, {}),
    change(11, {}),
    3,
  ]
  const event = filter('$snapshot', { $snapshot_data: [...entries, ...dropped], $pathname: '/secret' })
  const recording = event?.properties.$snapshot_data as { data: Record<string, unknown> }[]
  expect(recording).toHaveLength(entries.length)
  expect(JSON.stringify(event)).not.toMatch(/secret|files\.example/)
  expect(JSON.stringify(event)).toContain('b { color: red }')
  expect(recording[0]?.data).toEqual({ href: page, width: 800 })

  expect(filter('$snapshot', { $snapshot_data: dropped })).toBeNull()
  expect(filter('$snapshot', { $snapshot_data: 'secret' })).toBeNull()
})

test.each([
  ['url(a.png) url("b).png") url(\'c\')', 'url() url() url()'],
  ['Url( data:image/png;base64,AAA= )', 'url()'],
  ["@import 'theme.css' screen; a {}", ' a {}'],
  ['image-set("https://a.example/x.png" 2x)', 'image-set("" 2x)'],
  ['color: red', 'color: red'],
])('%s without addresses', (text, clean) => {
  expect(withoutAddresses(text)).toBe(clean)
})
