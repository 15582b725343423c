import { resolve } from 'node:path'
import { defineConfig, type Plugin } from 'vite'
import { pageBuild } from './vite.shared.ts'

const buildFolder = resolve(process.env.QUILLMAR_BUILD_DIR ?? 'dist')

const firstLibraries = ['react-dom', '@base-ui/react', '@tanstack', 'lexical|@lexical', 'zod|@hugeicons|@dnd-kit'].map(
  (packages) => ({
    name: packages.replace(/\W+/g, '-').replace(/^-/, ''),
    test: new RegExp(`/node_modules/(${packages})/`),
  }),
)

/**
 * The page's files stand at its end, so that the window has its colour before they are there. The style comes first,
 * since the scripts wait for it, and what formats the first messages comes along.
 */
const filesLast: Plugin = {
  name: 'files-last',
  transformIndexHtml: {
    order: 'post',
    handler(html, { bundle }) {
      const built = (name: RegExp) => Object.keys(bundle ?? {}).find((file) => name.test(file))
      const formatting = built(/markdown-renderer.*\.js$/)
      const font = built(/geist-latin-wght-normal.*\.woff2$/)
      const files = html.match(/<link rel="(?:stylesheet|modulepreload)".*?>|<script type="module".*?<\/script>/g) ?? []
      const ordered = files.toSorted((a, b) => Number(b.includes('stylesheet')) - Number(a.includes('stylesheet')))
      const early = built(/early-.*\.js$/)
      if (early) ordered.unshift(`<script type="module" async crossorigin src="/${early}"></script>`)
      if (font) ordered.push(`<link rel="preload" as="font" type="font/woff2" crossorigin href="/${font}">`)
      if (formatting) ordered.push(`<link rel="modulepreload" crossorigin href="/${formatting}">`)
      const rest = files.reduce((text, file) => text.replace(new RegExp(`\\s*${RegExp.escape(file)}`), ''), html)
      return rest.replace('</body>', `  ${ordered.join('\n    ')}\n  </body>`)
    },
  },
}

export default defineConfig({
  ...pageBuild,
  root: resolve(import.meta.dirname, 'src/ui'),
  publicDir: false,
  plugins: [...pageBuild.plugins, filesLast],
  build: {
    ...pageBuild.build,
    outDir: resolve(buildFolder, 'ui'),
    emptyOutDir: true,
    assetsInlineLimit: 0,
    // The page reads its files side by side, each on a thread of its own, so one large one would keep it waiting.
    rolldownOptions: {
      input: ['src/ui/index.html', 'src/ui/early.ts'].map((file) => resolve(import.meta.dirname, file)),
      output: { codeSplitting: { groups: firstLibraries } },
    },
  },
})
