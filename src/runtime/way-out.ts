import { type ProxyEnv, setGlobalProxyFromEnv } from 'node:http'
import { proxyVariable } from '#machine/proxy-variable.ts'

/**
 * From now on requests go through the proxy that the application found when it started this program, but for those to the
 * `direct` hosts. Gives what changes to the direct way and back: the computer may be in another network by now, which has
 * none.
 */
export function takeWayOut(environment: NodeJS.ProcessEnv, direct: readonly string[] = []): () => void {
  const given = environment[proxyVariable]
  if (!given) return () => undefined
  const found = JSON.parse(given) as ProxyEnv
  const proxy = { ...found, no_proxy: [...direct, found.no_proxy].filter(Boolean).join(',') }
  const takeProxy = () => {
    try {
      return setGlobalProxyFromEnv(proxy)
    } catch (error) {
      // Node does not speak with every kind of proxy, and much is to be reached without one.
      console.error(error)
      return null
    }
  }
  let leaveProxy = takeProxy()
  return () => {
    if (!leaveProxy) {
      leaveProxy = takeProxy()
      return
    }
    leaveProxy()
    leaveProxy = null
  }
}
