import { resolve } from 'node:path'
import tailwindcss from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'
import { pageBuild } from './vite.shared.ts'

const buildFolder = resolve(process.env.QUILLMAR_BUILD_DIR ?? 'dist')

export default defineConfig({
  ...pageBuild,
  root: resolve(import.meta.dirname, 'src/ui'),
  publicDir: false,
  plugins: [react(), tailwindcss()],
  build: { ...pageBuild.build, outDir: resolve(buildFolder, 'ui'), emptyOutDir: true, assetsInlineLimit: 0 },
})
