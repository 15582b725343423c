import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from '#ui/base/kit/testing/render.tsx'
import { automation } from '#ui/state/api/workflow-records.ts'
import { ScheduleList } from './schedules.tsx'

test('a schedule that is being written outlives its view, until it is cancelled', async () => {
  const version = { id: 'version', definition: {} }
  const backups = automation({ id: 'a', key: 'backups', name: 'Backups', revision: 1, can_schedule: true, version })!
  const keptBy = {}
  const list = (
    <ScheduleList
      {...{ automation: backups, keptBy }}
      busy={false}
      errors={null}
      onClearErrors={() => {}}
      onChange={async () => ({ ok: true })}
    />
  )
  const { rerender } = render(list)
  const minutes = page.getByLabelText('Every (minutes)')
  await page.getByRole('button', { name: 'Add schedule' }).click()
  await minutes.fill('90')
  rerender(<p>Another view</p>)
  await expect.element(minutes).not.toBeInTheDocument()
  rerender(list)
  await page.getByRole('button', { name: 'Add schedule' }).click()
  await expect.element(minutes).toHaveValue(90)
  await page.getByRole('button', { name: 'Cancel schedule edit' }).click()
  await page.getByRole('button', { name: 'Add schedule' }).click()
  await expect.element(minutes).toHaveValue(15)
})

test('a new schedule whose saving was never answered does not stand in the form for the next one', async () => {
  const keptBy = {}
  const listOf = (...schedules: readonly object[]) => {
    const version = { id: 'version', definition: {} }
    const record = { id: 'a', key: 'a', name: 'A', revision: 1, can_schedule: true, version, schedules }
    return (
      <ScheduleList
        {...{ automation: automation(record)!, keptBy }}
        busy={false}
        errors={null}
        onClearErrors={() => {}}
        onChange={async () => ({ ok: false, error: 'The line was cut.' })}
      />
    )
  }
  const { rerender } = render(listOf())
  const minutes = page.getByLabelText('Every (minutes)')
  await page.getByRole('button', { name: 'Add schedule' }).click()
  await minutes.fill('90')
  await page.getByRole('button', { name: 'Save schedule' }).click()
  rerender(<p>Another view</p>)
  const schedule = { type: 'interval', seconds: 5400 }
  rerender(listOf({ id: 's', key: 'primary', revision: 1, version_number: 1, schedule, conversation_id: 'main' }))
  await page.getByRole('button', { name: 'Add schedule' }).click()
  await expect.element(minutes).toHaveValue(15)
})

test('what is typed into a schedule stays when somebody else changes it, and their other values show', async () => {
  const listOf = (revision: number, seconds: number, budget_usd: number, conversation_id: string) => {
    const budgets = { run_budget_usd: 1, budget_usd }
    const schedule = {
      id: 's',
      key: 'primary',
      revision,
      schedule: { type: 'interval', seconds },
      conversation_id,
      budgets,
    }
    const version = { id: 'version', definition: {} }
    return (
      <ScheduleList
        automation={automation({
          id: 'a',
          key: 'a',
          name: 'A',
          revision: 1,
          can_schedule: true,
          version,
          schedules: [schedule],
        })!}
        keptBy={undefined}
        busy={false}
        errors={null}
        onClearErrors={() => {}}
        onChange={async () => ({ ok: false, error: 'This changed meanwhile.' })}
      />
    )
  }
  const { rerender } = render(listOf(1, 60, 5, 'main'))
  await page.getByRole('button', { name: 'Edit schedule' }).click()
  await page.getByLabelText('Every (minutes)').fill('90')
  await page.getByLabelText('Cost per run ($)').fill('3')
  rerender(listOf(2, 120, 8, 'other'))
  await expect.element(page.getByLabelText('Report to conversation')).toHaveValue('other')
  await expect.element(page.getByLabelText('Total cost limit ($)')).toHaveValue(8)
  await expect.element(page.getByLabelText('Every (minutes)')).toHaveValue(90)
  await expect.element(page.getByLabelText('Cost per run ($)')).toHaveValue(3)
})
