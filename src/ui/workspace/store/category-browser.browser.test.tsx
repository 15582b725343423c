import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from '#ui/base/kit/testing/render.tsx'
import { createStoreSearch } from './catalogue.ts'
import { CategoryBrowser } from './category-browser.tsx'

const names = Array.from({ length: 60 }, (_, index) => `App ${index}`)
const searchStore = createStoreSearch({ catalog: names.map((name) => ({ toolkit: name, name })), connections: [] })

const show = (search: string, heightAbove = 0) => (
  <>
    <div style={{ height: heightAbove }} />
    <CategoryBrowser
      catalogue={searchStore(search)}
      search={search}
      renderCard={(card) => (card.kind === 'app' ? card.entry : card.app).name}
    />
  </>
)

test('cards are there at once when something above them goes', async () => {
  const { rerender } = render(show('', innerHeight))
  // Their first size is news too.
  for (let frame = 0; frame < 2; frame += 1) await new Promise(requestAnimationFrame)
  rerender(show(''))
  await expect.element(page.getByText('App 0', { exact: true })).toBeInTheDocument()
})

test('cards are there wherever somebody scrolls, also after a search that found nothing', async () => {
  const { rerender } = render(show(''))
  rerender(show('Appp 7'))
  await expect.element(page.getByRole('status')).toHaveTextContent('No matching integrations.')
  rerender(show(''))
  document.documentElement.scrollTop = document.documentElement.scrollHeight
  await expect.element(page.getByText('App 59')).toBeInTheDocument()
})
