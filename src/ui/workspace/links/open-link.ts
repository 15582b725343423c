import { pageBridge } from '../../common/page-bridge.ts'

/** Opens an address in the person's browser. One that the core refuses stays closed. */
export function openLink(url: string): void {
  pageBridge.openExternal?.(url).catch(() => undefined)
}
