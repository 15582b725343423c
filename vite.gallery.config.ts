import { resolve } from 'node:path'
import tailwindcss from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'
import { pageBuild } from './vite.shared.ts'

export default defineConfig({
  ...pageBuild,
  root: resolve(import.meta.dirname, 'src/ui/gallery'),
  publicDir: false,
  plugins: [react(), tailwindcss()],
})
