import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { adjustPreferences } from './profile-preferences.ts'

const place = { left: 1, maximized: true }
const own = { credentials_enable_service: false, autofill: { profile_enabled: false, credit_card_enabled: false } }

test.each([
  ['none yet', null, own],
  ['a broken file', '{"browser":', own],
  [
    "the browser's own",
    JSON.stringify({ kept: 1, autofill: { kept: 2 }, browser: { kept: 3, app_window_placement: { page: place } } }),
    {
      ...own,
      kept: 1,
      autofill: { ...own.autofill, kept: 2 },
      browser: { kept: 3, app_window_placement: { page: { ...place, maximized: false } } },
    },
  ],
])('the browser keeps no secrets and no maximised window: %s', (_, before, after) => {
  const folder = mkdtempSync(join(tmpdir(), 'quillmar-profile-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'Default', 'Preferences')
  mkdirSync(join(folder, 'Default'))
  if (before !== null) writeFileSync(file, before)
  adjustPreferences(folder)
  expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject(after)
})
