/** Claims a folder as an application's first start does, tells what came of it, and stays if it is the first. */
import { lockInstance } from '../instance-lock.ts'

const [folder, ...launchArguments] = process.argv.slice(2)
const say = (message: unknown) => process.stdout.write(`${JSON.stringify(message)}\n`)
const lock = await lockInstance(folder!, launchArguments, (list) => say({ received: list }))
say({ isFirst: lock !== null })
if (lock) setInterval(() => undefined, 1000)
