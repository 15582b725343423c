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
