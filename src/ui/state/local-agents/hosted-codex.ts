import type { HostedCodexScope } from '#bridge/local-agents.ts'
import type { DesktopBridge } from '#bridge/operations.ts'
import type { LocalHostMethod } from '#shared/local-agents/methods.ts'
import type { Reader } from '#shared/readers.ts'
import type { LocalAgentClient } from './client.ts'

export type HostedCodexBridge = NonNullable<DesktopBridge['hostedCodex']>

type HostedCodexCall = 'thread' | 'create' | 'nativeHistory' | 'prepareRelay' | 'endRelay' | 'link'

/** The Codex conversations that one cloud agent has on this computer. */
export interface HostedCodexClient extends LocalAgentClient {
  request(method: LocalHostMethod | HostedCodexCall, input?: unknown): Promise<unknown>
  /** Asks, and reads the answer as something from outside. */
  ask<Answer>(method: HostedCodexCall | 'threads', input: object | undefined, read: Reader<Answer>): Promise<Answer>
  /** This computer's id, when the person has connected it to the organization. */
  relayDevice(): Promise<string | null>
}

/** Gives each agent the same client again: what is written in a conversation is kept under it. */
export function createHostedCodexClients(
  bridge: HostedCodexBridge,
  scope: HostedCodexScope,
): (orletId: string) => HostedCodexClient {
  const clients = new Map<string, HostedCodexClient>()
  return (orletId) =>
    clients.getOrInsertComputed(orletId, () => {
      const request: HostedCodexClient['request'] = (method, input) =>
        bridge.request(scope, orletId, { method, ...(input !== undefined && { input }) })
      return {
        request,
        async ask(method, input, read) {
          const answer = read(await request(method, input))
          if (answer === undefined) throw new Error('Codex gave an answer that this version cannot read')
          return answer
        },
        relayDevice: () => bridge.relayDevice(scope),
      }
    })
}
