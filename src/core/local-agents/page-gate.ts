import { isObject } from '#shared/checks.ts'
import {
  isLocalHostMethod,
  type LocalHostAnswer,
  type LocalHostMethod,
  type LocalHostMethods,
  type LocalHostRequester,
  pageRules,
} from '#shared/local-agents/methods.ts'
import type { MacComputerControl } from '../mac-computer/control.ts'
import type { LocalAgentHost } from './host/handle.ts'
import type { HostedInference } from './inference/hosted-inference.ts'
import type { ProviderKeyStore } from './provider-keys.ts'

/** Throws the sentence that refuses a method to the page, before a host is started for it. */
export function checkPageMethod(method: unknown): LocalHostMethod {
  if (!isLocalHostMethod(method)) throw new Error('Unknown request to the Local agents')
  const rule = pageRules[method]
  if (typeof rule === 'object') throw new Error(rule.refusal)
  return method
}

const threadOf = (input: unknown) => String(isObject(input) && input.threadId)

/** What the page asks of the host, with the core's own part in it: keys stay here, and bridges end with connections. */
export function createPageGate(collaborators: {
  readonly localHost: LocalAgentHost
  readonly keys: ProviderKeyStore
  readonly inference: HostedInference
  readonly computer: MacComputerControl | null
}) {
  const { localHost, keys, inference, computer } = collaborators
  const routes: Partial<Record<LocalHostMethod, (host: LocalHostRequester, input: unknown) => Promise<unknown>>> = {
    saveInference: keys.save,
    unlockInference: keys.replace,
    async removeInference(host, input) {
      const { id } = isObject(input) ? input : {}
      const answer = await inference.disconnect(host, id, () => keys.remove(host, input))
      // The connection is gone all the same, and what went wrong here shows beside the switch.
      await computer?.closeConnection(String(id)).catch(() => undefined)
      return answer
    },
    ...(computer && {
      openClawComputer: (host, input) => computer.status(host, threadOf(input)),
      async setOpenClawComputer(host, input) {
        const isEnabled = isObject(input) && input.enabled
        if (typeof isEnabled !== 'boolean') throw new Error('Computer control is unavailable')
        return computer.change(host, threadOf(input), isEnabled)
      },
    }),
  }
  return async (method: LocalHostMethod, input: unknown): Promise<unknown> => {
    const route = routes[method]
    if (route) {
      // One that has ended for want of work is started before anything is written here.
      await localHost.ensureRunning()
      return localHost.withClient((host) => route(host, input))
    }
    // The host checks what the page gave it, as it does for everybody.
    const given = (input === undefined ? [] : [input]) as Parameters<LocalHostMethods[typeof method]>
    return (await localHost.host.request(method, ...given)) as LocalHostAnswer<typeof method>
  }
}
