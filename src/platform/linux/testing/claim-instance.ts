/** Claims a folder as an application's first start does, tells what came of it, and stays if it is the first. */
import { pause } from '#shared/clock.ts'
import { createApp } from '../app.ts'

const [folder, ...launchArguments] = process.argv.slice(2)
const say = (message: unknown) => process.stdout.write(`${JSON.stringify(message)}\n`)
const options = { version: '1.0.0', isPackaged: false, resourcesFolder: folder!, launcher: process.execPath }
const app = createApp({ ...options, arguments: launchArguments }, async () => {
  say({ isEnding: true })
  // A browser takes its time to close.
  await pause(1500)
})
app.setFolder('userData', folder!)
app.onSecondInstance((start) => {
  if (start.arguments.includes('--refused')) start.refuse()
  else say({ received: start.arguments })
})
const isFirst = await app.requestSingleInstanceLock()
say({ isFirst })
if (isFirst) setInterval(() => undefined, 1000)
