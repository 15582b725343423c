/** Measures what the application promises about speed. `npm run bench -- <group>…` measures only these. */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { measureBridge } from './bench/bridge.ts'
import { measureConversation } from './bench/conversation.ts'
import { type Figure, type Group, printTable } from './bench/figures.ts'
import { measureRecords } from './bench/records.ts'
import { measureStart } from './bench/start.ts'
import { measureTranscript } from './bench/transcript.ts'
import { measureWorkspace } from './bench/workspace.ts'
import { startPrivateBus } from './private-bus.ts'

const groups: Readonly<Record<string, Group>> = {
  start: measureStart,
  bridge: measureBridge,
  records: measureRecords,
  conversation: measureConversation,
  workspace: measureWorkspace,
  transcript: measureTranscript,
}

const wanted = process.argv.slice(2)
const figures: Figure[] = []
const folder = await mkdtemp(join(tmpdir(), 'quillmar-bus-'))
const bus = await startPrivateBus(folder, 'bench')
process.env.DBUS_SESSION_BUS_ADDRESS = bus.address
for (const [name, measure] of Object.entries(groups)) {
  if (wanted.length > 0 && !wanted.includes(name)) continue
  console.error(`Measuring ${name}…`)
  // One broken measurement must not hide the others.
  await measure((figure) => void figures.push(figure)).catch((error: unknown) => console.error(error))
}
bus.close()
await rm(folder, { recursive: true, force: true, maxRetries: 5 })
printTable(figures)
// The load of the machine decides too, so a missed figure is no failure.
process.exit(0)
