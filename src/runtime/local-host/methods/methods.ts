import type { LocalHostInput } from '#shared/local-agents/methods.ts'
import { localRuntimeKinds, type LocalRuntimeStatus } from '#shared/local-agents/records.ts'
import { filledText, flag, number, oneOf, recordOf } from '#shared/readers.ts'
import type { Host } from '../host.ts'
import { Refusal } from '../refusal.ts'
import { createAgentMethods } from './agents.ts'
import { createComputerMethods } from './computer.ts'
import { createConversationMethods } from './conversations.ts'
import { createHostedCodexMethod } from './hosted-codex.ts'
import { createInferenceMethods } from './inference.ts'
import { createMcpMethods } from './mcp.ts'
import { type MethodHandlers, taking } from './method.ts'
import { createNativeMethods } from './native.ts'
import { createRoutineMethods } from './routines.ts'

const readSwitch = recordOf<LocalHostInput<'setBackground'>>({ enabled: flag }, {})
const readStatus = recordOf<LocalHostInput<'status'>>(
  { runtime: oneOf(...localRuntimeKinds) },
  { codexAppServer: oneOf('running') },
)
const readPath = recordOf<LocalHostInput<'importAsset'>>({ path: filledText }, {})
const readAssetId = recordOf<LocalHostInput<'assetPath'>>({ assetId: filledText }, {})
const readExpectation = recordOf<{ readonly expectedPid?: number | undefined }>({}, { expectedPid: number })

/** Every method of the host. `end` is called once the host was asked to stop. */
export function createMethods(host: Host, build: string, end: () => void): MethodHandlers {
  const { assets, catalog, nativePrograms, settings } = host
  const conversationMethods = createConversationMethods(host)
  return {
    hello: () => ({ version: 1, build, pid: process.pid }),
    shutdown: (input) => {
      const { expectedPid = process.pid } = readExpectation(input) ?? {}
      if (expectedPid !== process.pid) throw new Refusal('Another process serves the Local agents now')
      end()
      return null
    },
    takeDamagedFile() {
      const path = settings.get('damagedFile')
      if (path !== null) catalog.change(() => settings.set('damagedFile', null))
      return path
    },
    background: () => settings.get('background'),
    setBackground: taking(readSwitch, ({ enabled }) => {
      catalog.change(() => settings.set('background', enabled))
      return enabled
    }),
    status: taking(readStatus, async ({ runtime, codexAppServer }): Promise<LocalRuntimeStatus> =>
      runtime === 'openclaw' ? { status: 'ready', models: [] } : nativePrograms[runtime].status(codexAppServer),
    ),
    importAsset: taking(readPath, ({ path }) => assets.import(path)),
    assetPath: taking(readAssetId, ({ assetId }) => {
      const asset = assets.find(assetId)
      return { path: assets.pathOf(asset), name: asset.name }
    }),
    ...createAgentMethods(host),
    ...conversationMethods,
    hostedCodex: createHostedCodexMethod(host, conversationMethods),
    ...createInferenceMethods(host),
    ...createNativeMethods(host),
    ...createMcpMethods(host),
    ...createRoutineMethods(host),
    ...createComputerMethods(host),
  }
}
