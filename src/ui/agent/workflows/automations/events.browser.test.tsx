import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from '#ui/base/kit/testing/render.tsx'
import { automation } from '#ui/state/api/workflow-records.ts'
import type { ChangeResult } from './control.ts'
import { EventTriggerList } from './events.tsx'

/** Triggers for some of the two subscriptions, and the answer that each change gets. */
function listsWith(answer: ChangeResult) {
  const keptBy = {}
  return (...taken: string[]) => (
    <EventTriggerList
      automation={automation({
        ...{ id: 'a', key: 'a', name: 'A', revision: 1, can_manage_events: true, version: { id: 'v', definition: {} } },
        event_subscriptions: [{ key: 'mail' }, { key: 'tides' }],
        event_triggers: taken.map((key) => ({ id: key, subscription_key: key, revision: 1, version_number: 1 })),
      })!}
      keptBy={keptBy}
      busy={false}
      errors={null}
      onClearErrors={() => {}}
      onChange={async () => answer}
    />
  )
}

const add = () => page.getByRole('button', { name: 'Add event trigger' }).click()
const save = () => page.getByRole('button', { name: 'Save event trigger' }).click()
const subscription = page.getByRole('combobox', { name: 'Event subscription' })

test('a new event trigger is offered only for what has none yet', async () => {
  const listOf = listsWith({ ok: true })
  const { rerender } = render(listOf('mail'))
  await add()
  await subscription.click()
  await expect.element(page.getByRole('option')).toHaveTextContent('tides')
  await userEvent.keyboard('{Escape}')
  await save()
  await expect.element(page.getByRole('region', { name: 'Event triggers' })).toHaveFocus()
  rerender(listOf('mail', 'tides'))
  await add()
  await expect.element(page.getByText(/^No available subscriptions/)).toBeVisible()
})

test('a new event trigger whose saving was never answered does not stand in the form for the next one', async () => {
  const listOf = listsWith({ ok: false, error: 'The line was cut.' })
  const { rerender } = render(listOf())
  await add()
  await expect.element(subscription).toHaveTextContent('mail')
  await save()
  rerender(<p>Another view</p>)
  rerender(listOf('mail'))
  await add()
  await expect.element(subscription).toHaveTextContent('tides')
})
