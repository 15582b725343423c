import { parseArgs } from 'node:util'
import { missingComputerPackages } from './computer/start-computer.ts'
import { createStandInService } from './create-service.ts'
import { startVoiceProvider } from './voice/provider.ts'
import { readSavedState, writeSavedState } from './sessions.ts'

const { values } = parseArgs({
  options: {
    port: { type: 'string', default: process.env.QUILLMAR_SERVICE_PORT },
    state: { type: 'string', default: process.env.QUILLMAR_SERVICE_STATE },
    agents: { type: 'string' },
    messages: { type: 'string' },
    threads: { type: 'string' },
    'page-size': { type: 'string' },
    speed: { type: 'string', default: process.env.QUILLMAR_SERVICE_SPEED ?? '1' },
    empty: { type: 'boolean' },
  },
})

const stateFile = values.state
const service = createStandInService({
  ...(stateFile && { stateFile }),
  ...(values.agents && { agents: Number(values.agents) }),
  ...(values.threads && { threads: Number(values.threads) }),
  ...(values.messages && { messages: Number(values.messages) }),
  ...(values['page-size'] && { historyPageSize: Number(values['page-size']) }),
  ...(values.empty && { empty: true }),
  lendsComputers: true,
  pace: { deltaMs: 28 / Number(values.speed), work: 1 / Number(values.speed) },
})
const port = Number(values.port ?? (stateFile && readSavedState(stateFile).port) ?? 0)
const listening = await service.listen(port)
if (stateFile) writeSavedState(stateFile, { port: Number(new URL(listening.origin).port) })
const voice = await startVoiceProvider()
console.log(`Stand-in voice provider: ${voice.origin}`)
const missing = missingComputerPackages()
if (missing.length > 0) console.log(`For computers of the agents: apt-get install ${missing.join(' ')}`)
console.log(`Stand-in service: ${listening.origin}`)

for (const signal of ['SIGINT', 'SIGTERM'] as const)
  process.once(signal, () => {
    Promise.all([listening.close(), voice.close()]).then(
      () => process.exit(0),
      () => process.exit(1),
    )
  })
