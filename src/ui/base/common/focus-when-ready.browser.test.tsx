import { beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { focusPlace } from '#ui/base/kit/core/focus-place.ts'
import { focusWhenReady } from './focus-when-ready.ts'

const byId = (id: string) => document.getElementById(id) as HTMLInputElement
const addField = () => document.body.insertAdjacentHTML('beforeend', '<textarea id="composer"></textarea>')

beforeEach(() => {
  document.body.innerHTML = '<main><button id="agent">Juniper</button><input id="other"></main>'
  byId('agent').focus()
})

test('the field gets the focus when it appears', async () => {
  focusWhenReady(byId('agent'), () => byId('composer'))
  await new Promise(requestAnimationFrame)
  expect(document.activeElement).toBe(byId('agent'))
  addField()
  await expect.poll(() => document.activeElement).toBe(byId('composer'))
  // The conversation is drawn anew when its first answer comes.
  byId('composer').remove()
  addField()
  await expect.poll(() => document.activeElement).toBe(byId('composer'))
})

test('the field gets the focus also when the one before it has left it to what stood around', async () => {
  focusWhenReady(byId('agent'), () => byId('composer'))
  byId('agent').remove()
  focusPlace(document.querySelector('main')!)
  await new Promise((done) => setTimeout(done, 100))
  addField()
  await expect.poll(() => document.activeElement).toBe(byId('composer'))
})

test('whoever types elsewhere meanwhile keeps the focus', async () => {
  focusWhenReady(byId('agent'), () => byId('composer'))
  await userEvent.type(byId('other'), 'search')
  addField()
  await new Promise((done) => setTimeout(done, 100))
  expect(document.activeElement).toBe(byId('other'))
})

test('a later choice takes the place of the earlier one', async () => {
  const first = vi.fn(() => byId('composer'))
  focusWhenReady(byId('agent'), first)
  focusWhenReady(byId('agent'), () => byId('other'))
  await expect.poll(() => document.activeElement).toBe(byId('other'))
  expect(first).not.toHaveBeenCalled()
})
