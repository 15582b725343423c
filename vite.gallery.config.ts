import { resolve } from 'node:path'
import { defineConfig } from 'vite'
import { pageBuild } from './vite.shared.ts'

export default defineConfig({
  ...pageBuild,
  root: resolve(import.meta.dirname, 'src/ui/gallery'),
  publicDir: false,
})
