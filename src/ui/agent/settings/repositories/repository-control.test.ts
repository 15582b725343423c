import { expect, test } from 'vitest'
import { TavApiError } from '#shared/api-error.ts'
import type { RepositoriesValue } from '#ui/state/api/records.ts'
import { createRepositoryControl } from './repository-control.ts'

const choice = (id: string) => ({ id, name: id, available: true })

/** Repositories of an agent that somebody else changes too. */
function open() {
  const service = { version: 1, granted: ['booking'] }
  const searches: string[] = []
  const answer = (found: readonly string[]): RepositoriesValue => ({
    can_manage: true,
    version: service.version,
    work_repositories: service.granted.map((repository_id) => ({ repository_id })),
    repository_choices: found.map(choice),
  })
  const gate = { wait: Promise.resolve() }
  const control = createRepositoryControl({
    async read(search) {
      searches.push(search)
      return answer(search ? [search] : ['booking', 'website'])
    },
    async save({ expected_version, work_repositories }) {
      await gate.wait
      if (expected_version !== service.version) throw new TavApiError('Changed', { status: 409 })
      service.version += 1
      service.granted = work_repositories.map(({ repository_id }) => repository_id)
      return answer([])
    },
  })
  return { service, control, searches, gate }
}

test('a search brings names, and never the version that would undo what somebody else has changed', async () => {
  const { service, control } = open()
  await control.resume()
  Object.assign(service, { version: 2, granted: ['booking', 'timetable'] })
  await control.search('harbour')
  expect(control.getSnapshot().choices.map(({ id }) => id)).toEqual(['booking', 'website', 'harbour'])

  control.change([{ repository_id: 'booking' }, { repository_id: 'harbour' }])
  await control.save()
  expect(service.granted).toEqual(['booking', 'timetable'])
  expect(control.getSnapshot()).toMatchObject({
    draft: [{ repository_id: 'booking' }, { repository_id: 'harbour' }],
    dirty: true,
    error: expect.stringContaining('Your edits are preserved.') as string,
  })
})

test('what was found stays on offer when one of it is added', async () => {
  const { control } = open()
  await control.resume()
  await control.search('harbour')
  control.change([{ repository_id: 'harbour' }])
  await control.save()
  expect(control.getSnapshot()).toMatchObject({ saved: true, results: [{ id: 'harbour' }] })
})

test('a search during a save runs after it, and hides nothing that the save had to say', async () => {
  const { service, control, searches, gate } = open()
  await control.resume()
  service.version = 2
  const { promise, resolve } = Promise.withResolvers<void>()
  gate.wait = promise
  control.change([])
  const saving = control.save()
  await control.search('first')
  await control.search('last')
  expect(searches).toEqual([''])
  resolve()
  await saving
  expect(searches).toEqual(['', 'last'])
  expect(control.getSnapshot()).toMatchObject({ draft: [], dirty: true, loading: false })
  expect(control.getSnapshot().error).toContain('changed elsewhere')
})
