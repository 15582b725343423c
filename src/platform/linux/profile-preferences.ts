import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { isObject } from '#shared/checks.ts'

type Settings = Record<string, unknown>

const member = (settings: Settings, name: string): Settings => {
  const value = settings[name]
  return isObject(value) ? value : {}
}

function adjusted(settings: Settings): Settings {
  const browser = member(settings, 'browser')
  const places = Object.entries(member(browser, 'app_window_placement'))
  return {
    ...settings,
    // It would offer to keep what is typed into a secret field, where everybody with the profile can read it.
    credentials_enable_service: false,
    autofill: { ...member(settings, 'autofill'), profile_enabled: false, credit_card_enabled: false },
    browser: {
      ...browser,
      // Its own memory of a maximised window has lost the size below it; the application's has not.
      app_window_placement: Object.fromEntries(
        places.map(([page, place]) => [page, isObject(place) ? { ...place, maximized: false } : place]),
      ),
    },
  }
}

/** Turns off what the browser would do by itself in our window. It reads this once, at its start. */
export function adjustPreferences(profileFolder: string): void {
  const folder = join(profileFolder, 'Default')
  const file = join(folder, 'Preferences')
  let text = '{}'
  let settings: unknown
  try {
    text = readFileSync(file, 'utf8')
    settings = JSON.parse(text)
  } catch {
    // There is none yet, or the browser would begin anew itself.
  }
  const next = JSON.stringify(adjusted(isObject(settings) ? settings : {}))
  if (next === text) return
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    writeFileSync(`${file}.tmp`, next, { mode: 0o600 })
    renameSync(`${file}.tmp`, file)
  } catch (error) {
    // A full disk must not keep the window closed.
    console.error(error)
  }
}
