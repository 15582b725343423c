import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { ChangesSpec } from '#shared/records/changes.ts'
import { render } from '#ui/base/kit/testing/render.tsx'
import { CardSurface } from '../../../cards/kit/surface.tsx'
import { ChangeItemRow } from './change-item.tsx'
import './changes.css'

const item: ChangesSpec['items'][number] = {
  id: 'ENG-1',
  title: 'Slow search',
  changes: [{ field: 'Priority', before: 'Low', after: 'High' }],
}

test.each([400, 700])('in a card of %i pixels, a screen reader hears which field a change concerns', (width) => {
  render(
    <div style={{ width }}>
      <CardSurface>
        <ul>
          <ChangeItemRow item={item} isTicked isOnly isColumn readAt="2026-06-10T09:14:00Z" />
        </ul>
      </CardSurface>
    </div>,
  )
  // Without what is not displayed, and so not read out.
  expect((page.getByRole('listitem').element() as HTMLElement).innerText).toContain('Priority:')
})
