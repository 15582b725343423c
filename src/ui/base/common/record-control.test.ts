import { expect, test } from 'vitest'
import { TavApiError } from '#shared/api-error.ts'
import { createRecordControl } from './record-control.ts'

test('why a change was refused stays readable over quiet reads, until the person reads anew', async () => {
  let answer: () => Promise<string> = async () => 'first'
  const control = createRecordControl(() => answer(), 'Could not load.')
  const errors = { memory_mb: ['Choose less.'] }
  await control.load()
  await control.save(() => Promise.reject(new TavApiError('Too much memory.', { status: 422, errors })))

  answer = async () => 'second'
  await control.load(undefined, { quiet: true })
  expect(control.getSnapshot()).toMatchObject({ data: 'second', error: 'Too much memory.', fieldErrors: errors })
  answer = () => Promise.reject(new Error('Lost.'))
  await control.load(undefined, { quiet: true })
  expect(control.getSnapshot()).toMatchObject({ error: 'Too much memory.', loading: false })
  await control.load()
  expect(control.getSnapshot()).toMatchObject({ data: 'second', error: 'Lost.', fieldErrors: null })
  answer = async () => 'third'
  await control.load(undefined, { quiet: true })
  expect(control.getSnapshot()).toMatchObject({ data: 'third', error: null })
})

test('when the record is out of reach, that is said in place of why a change was refused', async () => {
  let answer: () => Promise<string> = async () => 'first'
  const control = createRecordControl(() => answer(), 'Could not load.')
  await control.load()
  await control.save(() => Promise.reject(new Error('Too much memory.')))
  answer = () => Promise.reject(new TavApiError('No access.', { status: 403 }))
  await control.load(undefined, { quiet: true })
  expect(control.getSnapshot()).toMatchObject({ data: null, error: 'No access.' })
})

test('after a change that was not answered, the record is shown as it is now', async () => {
  let stored = 'first'
  const control = createRecordControl(async () => stored, 'Could not load.')
  await control.load()
  const isSaved = await control.save(async () => {
    stored = 'second'
    throw new Error('Line cut')
  })
  expect(isSaved).toBe(false)
  expect(control.getSnapshot()).toMatchObject({ data: 'second', error: 'Line cut' })
})
