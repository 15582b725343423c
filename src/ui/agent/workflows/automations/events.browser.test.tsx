import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from '#ui/base/kit/testing/render.tsx'
import { automation } from '#ui/state/api/workflow-records.ts'
import { EventTriggerList } from './events.tsx'

test('a new event trigger is offered only for what has none yet', async () => {
  const listOf = (...taken: string[]) => (
    <EventTriggerList
      automation={automation({
        ...{ id: 'a', key: 'a', name: 'A', revision: 1, can_manage_events: true, version: { id: 'v', definition: {} } },
        event_subscriptions: [{ key: 'mail' }, { key: 'tides' }],
        event_triggers: taken.map((key) => ({ id: key, subscription_key: key, revision: 1, version_number: 1 })),
      })!}
      keptBy={undefined}
      busy={false}
      errors={null}
      onClearErrors={() => {}}
      onChange={async () => ({ ok: true })}
    />
  )
  const { rerender } = render(listOf('mail'))
  await page.getByRole('button', { name: 'Add event trigger' }).click()
  await page.getByRole('combobox', { name: 'Event subscription' }).click()
  await expect.element(page.getByRole('option')).toHaveTextContent('tides')
  await userEvent.keyboard('{Escape}')
  await page.getByRole('button', { name: 'Save event trigger' }).click()
  await expect.element(page.getByRole('region', { name: 'Event triggers' })).toHaveFocus()
  rerender(listOf('mail', 'tides'))
  await page.getByRole('button', { name: 'Add event trigger' }).click()
  await expect.element(page.getByText(/^No available subscriptions/)).toBeVisible()
})
