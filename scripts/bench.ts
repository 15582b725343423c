/** Measures what the application promises about speed. `npm run bench -- <group>…` measures only these. */
import { startPrivateBus } from '#platform/linux/testing/private-bus.ts'
import { measureBridge } from './bench/bridge.ts'
import { measureComputer } from './bench/computer.ts'
import { measureConversation } from './bench/conversation.ts'
import { type Figure, type Group, printTable } from './bench/figures.ts'
import { measureLocal } from './bench/local.ts'
import { measureRecords } from './bench/records.ts'
import { measureRest } from './bench/rest.ts'
import { measureStart } from './bench/start.ts'
import { measureStreaming } from './bench/streaming.ts'
import { measureTranscript } from './bench/transcript.ts'
import { measureWebPages } from './bench/web-pages.ts'
import { measureWorkspace } from './bench/workspace.ts'

const groups: Readonly<Record<string, Group>> = {
  start: measureStart,
  bridge: measureBridge,
  records: measureRecords,
  conversation: measureConversation,
  workspace: measureWorkspace,
  transcript: measureTranscript,
  streaming: measureStreaming,
  computer: measureComputer,
  local: measureLocal,
  rest: measureRest,
  'web-pages': measureWebPages,
}

const wanted = process.argv.slice(2)
const figures: Figure[] = []
const bus = await startPrivateBus()
await bus.startKeyring()
process.env.DBUS_SESSION_BUS_ADDRESS = bus.address
for (const [name, measure] of Object.entries(groups)) {
  if (wanted.length > 0 && !wanted.includes(name)) continue
  console.error(`Measuring ${name}…`)
  // One broken measurement must not hide the others.
  await measure((figure) => void figures.push(figure)).catch((error: unknown) => console.error(error))
}
await bus.stop()
printTable(figures)
// The load of the machine decides too, so a missed figure is no failure.
process.exit(0)
