import { proxyVariable } from '#machine/proxy-variable.ts'
import type { FindProxy } from './service/proxies.ts'

/** The environment for a program of ours: flags for this process alone would keep another one from starting. */
export function plainEnvironment(environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const { NODE_OPTIONS: _, ...rest } = environment
  return rest
}

/** For a program beside the application. It takes the way by which the application reaches `address`, or the direct one. */
export async function programEnvironment(address: string, findProxy?: FindProxy): Promise<NodeJS.ProcessEnv> {
  const environment = plainEnvironment(process.env)
  const proxy = await findProxy?.(new URL(address))
  if (!proxy) return environment
  const variables = { http_proxy: proxy.address, https_proxy: proxy.address, no_proxy: proxy.exceptions }
  return { ...environment, [proxyVariable]: JSON.stringify(variables) }
}

/** With what Node runs a program beside the application. */
export const programSwitches: readonly string[] = [
  // Else any program of this user could open its inspector.
  '--disable-sigusr1',
  // A company may open what passes, under a certificate that only the system knows.
  '--use-system-ca',
]
