import { createDriverSessions, type DriverCall, type DriverEndpoint } from '#machine/computer-driver.ts'
import type { UsableServer } from '../mcp/servers.ts'
import type { StoredConversation } from '../storage/conversations.ts'

/** The driver has some sixty tools, and a model that is told of them all has little room left. */
const offered = new Set([
  ...['get_desktop_state', 'get_window_state', 'list_apps', 'list_windows', 'launch_app', 'invoke_menu'],
  ...['click', 'drag', 'scroll', 'type_text', 'press_key', 'hotkey', 'set_value'],
])

interface Driver extends DriverEndpoint {
  /** Of the model connection whose conversations may use it. */
  readonly connectionId: string | undefined
}

export type Computer = ReturnType<typeof createComputer>

/** The screen of this computer, while the application runs a driver for it and the person wants that. */
export function createComputer() {
  const sessions = createDriverSessions()
  /** Null without one. Undefined where the application knows of no drivers. */
  let driver: Driver | null | undefined

  const isFor = ({ runtime }: StoredConversation) =>
    Boolean(driver?.connectionId) && driver?.connectionId === runtime.inferenceConnectionId

  async function ask(conversation: StoredConversation, call: DriverCall, signal: AbortSignal) {
    if (!driver || !isFor(conversation)) throw new Error('Computer control was turned off.')
    return sessions.call(driver, conversation.id, call, signal)
  }

  return {
    connect: (next: Driver | null) => void (driver = next),
    get socketPath() {
      return driver?.socketPath
    },
    stateFor(conversation: StoredConversation): string {
      if (!driver) return driver === null ? 'off' : 'unsupported'
      return isFor(conversation) ? 'enabled' : 'other-connection'
    },
    ask,
    /** The driver as one of the servers, for conversations that may use it. */
    async usable(conversation: StoredConversation): Promise<readonly UsableServer[]> {
      if (!driver || !isFor(conversation)) return []
      const tools = await sessions.tools(driver, conversation.id).catch(() => [])
      return [
        {
          name: 'computer',
          tools: tools.filter(({ name }) => offered.has(name)),
          call: (name, input, signal) => ask(conversation, { name, arguments: input }, signal),
        },
      ]
    },
  }
}
