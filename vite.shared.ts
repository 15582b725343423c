import type { UserConfig } from 'vite'

/** An older target would turn `light-dark()` into variables that follow the system instead of the person's choice. */
export const pageBuild = {
  build: { target: 'chrome140' },
  css: { transformer: 'lightningcss', lightningcss: { targets: { chrome: 140 << 16 } } },
} satisfies UserConfig
