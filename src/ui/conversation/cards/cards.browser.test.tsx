import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { ChartSpec } from '#shared/records/cards/chart.ts'
import type { RecordsSpec } from '#shared/records/cards/records.ts'
import { render } from '#ui/base/kit/testing/render.tsx'
import { OrletChartCard } from './chart/chart-card.tsx'
import { OrletCardFrame } from './frame/card-frame.tsx'
import { OrletRecordsCard } from './records/records-card.tsx'

const source = { tool: 'PostHog', url: 'https://posthog.example/bookings', read_at: '2026-06-10T09:14:00Z' }

const chart: ChartSpec = {
  kind: 'chart',
  source,
  heading: 'Bookings',
  x: { type: 'time', grain: 'day' },
  y: { unit: { kind: 'count' } },
  series: [
    {
      name: 'Phones',
      points: [
        ['2026-06-08', 502],
        ['2026-06-09', 431],
        ['2026-06-10', 412],
      ],
    },
  ],
}

test('a chart is read with the arrow keys, which scroll nothing', async () => {
  render(
    <div style={{ width: 600 }}>
      <OrletChartCard spec={chart} timeZone="UTC" />
    </div>,
  )
  const reader = page.getByRole('group', { name: /^Bookings chart, 3 points/ })
  ;(reader.element() as HTMLElement).focus()
  const readout = page.getByText(/Point at the chart/)
  await userEvent.keyboard('{ArrowLeft}')
  await expect.element(page.getByText('Phones 412')).toBeVisible()
  await userEvent.keyboard('{Home}')
  await expect.element(page.getByText('Phones 502')).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await expect.element(readout).toBeVisible()
})

test('plain clicks on links go to the host, all others to the browser', async () => {
  const opened: string[] = []
  const kept: string[] = []
  const { container } = render(
    <OrletCardFrame spec={{ source, heading: 'Bookings' }} onOpenLink={(url) => opened.push(url)} />,
  )
  container.addEventListener('click', (event) => {
    if (!event.defaultPrevented) kept.push('click')
    event.preventDefault()
  })
  const link = page.getByRole('link', { name: /Open in PostHog/ })
  await link.click()
  await link.click({ modifiers: ['Control'] })
  expect(opened).toEqual(['https://posthog.example/bookings'])
  expect(kept).toEqual(['click'])
})

test('records can be ticked and sorted', async () => {
  const spec: RecordsSpec = {
    kind: 'records',
    source,
    heading: 'Lost bookings',
    noun: { one: 'booking', many: 'bookings' },
    layout: 'table',
    fields: [
      { key: 'id', label: 'Booking', type: 'id' },
      { key: 'fare', label: 'Fare', type: 'number', ...{ sortable: true } },
    ],
    records: [
      { id: 'a', values: { id: 'TN-1', fare: 10 } },
      { id: 'b', values: { id: 'TN-2', fare: null } },
      { id: 'c', values: { id: 'TN-3', fare: 30 } },
    ],
  }
  const chosen: string[][] = []
  const selection = {
    multiple: true,
    value: ['a'],
    onValueChange: (value: string[]) => chosen.push(value),
    label: 'Pick',
  }
  const { container } = render(<OrletRecordsCard spec={spec} selection={selection} />)
  await page.getByRole('checkbox', { name: 'TN-3' }).click()
  expect(chosen).toEqual([['a', 'c']])
  await page.getByRole('button', { name: 'Fare' }).click()
  const order = () => [...container.querySelectorAll('tbody tr')].map((row) => /TN-\d/.exec(row.textContent)?.[0])
  expect(order()).toEqual(['TN-3', 'TN-1', 'TN-2'])
  await expect.element(page.getByText('3 bookings · by Fare, descending')).toBeVisible()
})

test('progress stays in its column of a list', () => {
  const spec: RecordsSpec = {
    kind: 'records',
    source,
    heading: 'Milestones',
    noun: { one: 'milestone', many: 'milestones' },
    layout: 'list',
    fields: [
      { key: 'name', label: 'Milestone', type: 'text', role: 'title' },
      { key: 'fares', label: 'Fares', type: 'progress' },
      { key: 'seats', label: 'Seats', type: 'progress' },
    ],
    records: [
      { id: 'a', values: { name: 'A', fares: { done: 18, total: 26 }, seats: { done: 1204, total: 90_800 } } },
      { id: 'b', values: { name: 'B', fares: null, seats: null } },
    ],
  }
  const { container } = render(
    <div style={{ width: 674 }}>
      <OrletRecordsCard spec={spec} />
    </div>,
  )
  const cells = [...container.querySelectorAll('.record-cell')]
  expect(cells).toHaveLength(4)
  for (const cell of cells) expect(cell.scrollWidth).toBeLessThanOrEqual(cell.clientWidth)
})
