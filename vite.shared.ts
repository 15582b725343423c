import tailwindcss from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import type { UserConfig } from 'vite'
import { iconModules } from './scripts/vite/icon-modules.ts'
import { paletteStyles } from './scripts/vite/palette-styles.ts'

/** An older target would turn `light-dark()` into variables that follow the system instead of the person's choice. */
export const pageBuild = {
  plugins: [react(), paletteStyles, tailwindcss(), iconModules],
  build: { target: 'chrome145' },
  css: { transformer: 'lightningcss', lightningcss: { targets: { chrome: 145 << 16 } } },
} satisfies UserConfig
