import { expect, test } from 'vitest'
import type { AttachmentDraft } from '#ui/state/api/attachments.ts'
import {
  actionLabel,
  avatarCommand,
  type ComposerState,
  isActionDisabled,
  isLocked,
  maySend,
  shownAttachments,
  statusLine,
} from './send-rules.ts'

const file = (status: AttachmentDraft['status'], more: Partial<AttachmentDraft> = {}): AttachmentDraft => ({
  id: 'draft',
  fileName: 'fares.csv',
  mimeType: 'text/csv',
  byteSize: 4,
  status,
  ...(status === 'ready' && { attachmentId: 'stored' }),
  ...more,
})
const failed = file('failed', { error: 'Upload stopped.' })

const written: ComposerState = {
  draft: { text: 'Hello' },
  disabled: false,
  actionDisabled: false,
  canStop: false,
  addingNativeFiles: false,
  hasNativeFiles: false,
  isVoiceBusy: false,
}

/** Locked, Enter sends, the button works, its text, the line below. */
test.each<[string, Partial<ComposerState>, [boolean, boolean, boolean, string, string | undefined]]>([
  ['written', {}, [false, true, true, 'Send message', undefined]],
  ['blank', { draft: { text: ' \n' } }, [false, true, false, 'Send message', undefined]],
  [
    'a file alone',
    { draft: { text: '', attachments: [file('ready')] } },
    [false, true, true, 'Send message', undefined],
  ],
  ['native files alone', { draft: { text: '' }, hasNativeFiles: true }, [false, true, true, 'Send message', undefined]],
  [
    'uploading',
    { draft: { text: 'a', attachments: [file('uploading')] } },
    [false, false, false, 'Send message', 'Wait for files to finish uploading.'],
  ],
  [
    'a failed upload',
    { draft: { text: 'a', attachments: [failed] } },
    [false, false, false, 'Send message', 'fares.csv didn’t upload. Upload stopped.'],
  ],
  [
    'held for another try',
    { draft: { text: '', attachments: [failed], operation: {} } },
    [true, true, true, 'Retry message', undefined],
  ],
  ['disabled', { disabled: true }, [true, false, false, 'Send message', undefined]],
  ['not allowed to send', { actionDisabled: true }, [false, false, false, 'Send message', undefined]],
  ['working', { canStop: true, actionDisabled: true }, [false, false, true, 'Stop', undefined]],
  ['adding files', { addingNativeFiles: true }, [true, false, false, 'Send message', 'Adding files…']],
])('%s', (_, change, [locked, sends, hasAction, label, line]) => {
  const state = { ...written, ...change }
  expect([
    isLocked(state),
    maySend(state),
    !isActionDisabled(state),
    actionLabel(state),
    statusLine(state)?.text,
  ]).toEqual([locked, sends, hasAction, label, line])
})

test('an upload of an earlier composer shows as stopped', () => {
  const uploading = file('uploading')
  expect(shownAttachments([uploading], new Map())).toEqual([
    { ...uploading, status: 'failed', error: 'Upload stopped.' },
  ])
  expect(shownAttachments([uploading], new Map([['draft', 0]]))).toEqual([uploading])
})

test.each([
  ['/Avatar  blue robot ', { description: 'blue robot' }],
  [' /avatar', { description: null }],
  ['/avatars', null],
  ['use /avatar', null],
])('%j asks the avatar customizer for %o', (text, command) => {
  expect(avatarCommand(text)).toEqual(command)
})
