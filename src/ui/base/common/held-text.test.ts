import { expect, test } from 'vitest'
import { TavApiError } from '#shared/api-error.ts'
import { createHeldText, type VersionedText } from './held-text.ts'

type Text = VersionedText<number>

/** A record that others can change too, the part of it that was last read, and the draft on disk. */
function open({ isDiskFull = false, cutAnswers = 0, answered = Promise.resolve() } = {}) {
  const service = { current: { text: 'Theirs', version: 1 } as Text, read: { text: 'Theirs', version: 1 } as Text }
  const disk = { draft: undefined as Text | undefined }
  const openEditor = () =>
    createHeldText<number>({
      saved: () => service.read,
      async refresh() {
        service.read = service.current
      },
      async write({ text, version }) {
        if (version !== service.current.version) throw new TavApiError('Changed meanwhile.', { status: 409 })
        service.current = { text, version: version + 1 }
        if (cutAnswers-- > 0) throw new Error('The line was cut.')
        await answered
        service.read = service.current
      },
      draft: {
        get: () => disk.draft,
        async set(next) {
          if (isDiskFull) throw new Error('The disk is full.')
          disk.draft = next ?? undefined
        },
      },
    })
  return { service, disk, openEditor, editor: openEditor() }
}

test('a text that somebody else overtook stays, and the next save is based on what the person saw', async () => {
  const { service, editor, disk, openEditor } = open()
  editor.setText('Mine')
  service.current = { text: 'Newer', version: 2 }
  expect(await editor.save()).toBe(false)
  expect(editor.getSnapshot()).toMatchObject({ text: 'Mine', isOutdated: true })
  expect(service.read.text).toBe('Newer')

  // The application was closed in between.
  const next = openEditor()
  expect(next.getSnapshot().text).toBe('Mine')
  expect(await next.save()).toBe(true)
  expect(service.current).toEqual({ text: 'Mine', version: 3 })
  expect(disk.draft).toBeUndefined()
})

test('the first key fixes the version, whatever is read while the person types', async () => {
  const { service, editor } = open()
  editor.setText('Mi')
  service.current = service.read = { text: 'Newer', version: 2 }
  editor.savedChanged()
  editor.setText('Mine')
  expect(await editor.save()).toBe(false)
  expect(service.current.text).toBe('Newer')
})

test('a lost answer is no failure when the text was saved', async () => {
  const { service, editor } = open({ cutAnswers: 1 })
  editor.setText('Mine')
  expect(await editor.save()).toBe(true)
  expect(editor.getSnapshot()).toMatchObject({ text: null, saved: true, error: null })
  editor.setText('Mine again')
  expect(await editor.save()).toBe(true)
  expect(service.current).toEqual({ text: 'Mine again', version: 3 })
})

test('what is written in a second view while the first one saves is kept, and saved over the first', async () => {
  const answer = Promise.withResolvers<void>()
  const { service, disk, editor, openEditor } = open({ answered: answer.promise })
  editor.setText('Mine')
  const saved = editor.save()
  const next = openEditor()
  service.read = { text: 'Mine', version: 1 }
  next.savedChanged()
  expect(disk.draft?.text).toBe('Mine')
  next.setText('Mine, and more')
  answer.resolve()
  expect(await saved).toBe(true)
  expect(disk.draft).toEqual({ text: 'Mine, and more', version: 2 })

  expect(await next.save()).toBe(true)
  expect(service.current).toEqual({ text: 'Mine, and more', version: 3 })
  expect(disk.draft).toBeUndefined()
})

test('a text that was taken back leaves no draft', () => {
  const { disk, editor } = open()
  editor.setText('Theirs, and mine')
  expect(disk.draft).toBeDefined()
  editor.setText('Theirs')
  expect(disk.draft).toBeUndefined()
  expect(editor.getSnapshot().text).toBeNull()
})

test('a full disk keeps nobody from saving', async () => {
  const { service, editor } = open({ isDiskFull: true })
  editor.setText('Mine')
  expect(editor.getSnapshot().text).toBe('Mine')
  expect(await editor.save()).toBe(true)
  expect(service.current.text).toBe('Mine')
})
