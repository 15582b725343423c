import { execFile } from 'node:child_process'
import { chmod, chown, mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, onTestFinished, test } from 'vitest'
import { ordinaryUser, startApplication } from './support/application.ts'
import { openDesktop } from './support/desktop.ts'
import { eventually } from './support/house.ts'

const run = promisify(execFile)

/** A package leaves tools out, so they get in with the browser. */
const openBrowser = `#!/bin/sh
for browser in /usr/lib/chromium/chromium $(command -v chromium google-chrome); do
  [ -x "$browser" ] && exec "$browser" --remote-debugging-port=0 "$@"
done
`

test('a package that is only unpacked opens its window, and links to agents lead to it', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'quillmar-package-'))
  onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 }))
  await run('npm', ['run', '--silent', 'package', '--', '--quick'], {
    env: { ...process.env, QUILLMAR_BUILD_DIR: folder },
  })
  const [file] = await readdir(folder)
  await run('dpkg-deb', ['-x', join(folder, file!), join(folder, 'package')])

  const home = join(folder, 'home')
  const browser = join(folder, 'browser')
  await mkdir(home)
  await writeFile(browser, openBrowser)
  for (const path of [folder, browser]) await chmod(path, 0o755)
  if (ordinaryUser !== undefined) await chown(home, ordinaryUser, ordinaryUser)
  const desktop = await openDesktop()
  onTestFinished(desktop.close)
  const application = await startApplication({
    command: join(folder, 'package/usr/bin/quillmar-desktop'),
    uid: ordinaryUser,
    origin: 'https://service.invalid',
    dataFolder: home,
    desktop,
    env: {
      HOME: home,
      XDG_CONFIG_HOME: join(home, '.config'),
      XDG_DATA_HOME: join(home, '.local/share'),
      XDG_RUNTIME_DIR: home,
      DBUS_SESSION_BUS_ADDRESS: '',
      QUILLMAR_CHROMIUM: browser,
      NODE_OPTIONS: '--unknown-to-this-node',
    },
  })
  onTestFinished(async () => {
    await application.quit()
  })

  await application.page.getByRole('button', { name: 'Sign in' }).waitFor()
  // Nothing of the browser stands above the page, such as a warning.
  expect(await application.page.evaluate(() => outerHeight - innerHeight)).toBe(0)
  const menuEntry = await readFile(join(folder, 'package/usr/share/applications/quillmar-desktop.desktop'), 'utf8')
  const windowClass = /^StartupWMClass=(.*)$/m.exec(menuEntry)![1]!
  expect(await desktop.act('search', '--class', `^${windowClass}$`)).not.toBe('')
  const defaults = () => readFile(join(home, '.config/mimeapps.list'), 'utf8')
  await eventually(async () => expect(await defaults()).toContain('x-scheme-handler/quillmar=quillmar-desktop.desktop'))
})
