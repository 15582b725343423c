import type { DesktopBridge } from '#bridge/operations.ts'

declare global {
  var quillmar: DesktopBridge | undefined
}

/** The page's way to the core. Outside the application's window there is none, so every member may be missing. */
export const pageBridge: Partial<DesktopBridge> = globalThis.quillmar ?? {}
