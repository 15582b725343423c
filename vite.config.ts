import { resolve } from 'node:path'
import tailwindcss from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { defineConfig, type Plugin } from 'vite'
import { pageBuild } from './vite.shared.ts'

const buildFolder = resolve(process.env.QUILLMAR_BUILD_DIR ?? 'dist')

const firstLibraries = ['react-dom', '@base-ui/react', '@tanstack', 'lexical|@lexical', 'zod|@hugeicons|@dnd-kit'].map(
  (packages) => ({
    name: packages.replace(/\W+/g, '-').replace(/^-/, ''),
    test: new RegExp(`/node_modules/(${packages})/`),
  }),
)

/** The style comes first, since nothing is painted without it, and what formats the first messages comes along. */
const fileOrder: Plugin = {
  name: 'file-order',
  transformIndexHtml: {
    order: 'post',
    handler(html, { bundle }) {
      const formatting = Object.keys(bundle ?? {}).find((file) => /markdown-renderer.*\.js$/.test(file))
      const [style = ''] = /<link rel="stylesheet"[^>]*>/.exec(html) ?? []
      const preload = formatting ? `<link rel="modulepreload" crossorigin href="/${formatting}">` : ''
      return html.replace(style, preload).replace('<script', `${style}\n    <script`)
    },
  },
}

export default defineConfig({
  ...pageBuild,
  root: resolve(import.meta.dirname, 'src/ui'),
  publicDir: false,
  plugins: [react(), tailwindcss(), fileOrder],
  build: {
    ...pageBuild.build,
    outDir: resolve(buildFolder, 'ui'),
    emptyOutDir: true,
    assetsInlineLimit: 0,
    // The page reads its files side by side, each on a thread of its own, so one large one would keep it waiting.
    rolldownOptions: { output: { codeSplitting: { groups: firstLibraries } } },
  },
})
