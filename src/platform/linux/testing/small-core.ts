/** The least application with a window: it tells when its page is shown. */
import { openPageFolder } from '../../page-folder.ts'
import { createLinuxPlatform } from '../create-platform.ts'

const [folder, pageFolder] = process.argv.slice(2)
const { app, windows } = createLinuxPlatform({ version: '1.0.0', isPackaged: false, resourcesFolder: '/' })
app.setFolder('userData', folder!)
app.onAllWindowsClosed(() => app.quit())
const window = await windows.create({
  title: 'Small',
  choosePlace: () => ({ width: 800, height: 700 }),
  minimumWidth: 760,
  minimumHeight: 620,
  backgroundColor: '#ffffff',
  pageOrigin: 'https://small.invalid',
  pageFolder: openPageFolder(pageFolder!),
  permissions: [],
  allowLoopback: false,
  script: { install: () => undefined, start: null },
})
await window.page.load()
process.stdout.write('shown\n')
