import { resolve } from 'node:path'
import { defineConfig, type Plugin } from 'vite'
import { integrationLogos } from './scripts/vite/integration-logos.ts'
import { pageBuild } from './vite.shared.ts'

const buildFolder = resolve(process.env.QUILLMAR_BUILD_DIR || 'dist')

/**
 * The scripts of the first view, in a few files of about one size. Else each piece that is also used by code on demand
 * would become a file of its own, and the start would wait for a hundred of them. What the first view does not need comes
 * with the code that asks for it.
 */
const firstGroups = Object.entries({
  // With all that it imports, so that it need not wait for the others.
  early: /\/src\/ui\/early\.ts$/,
  libraries: /\/node_modules\//,
  state: /\/src\/(shared|bridge|ui\/state)\//,
  conversation: /\/src\/ui\/conversation\//,
  page: /\/src\/ui\//,
}).map(([name, test]) => ({ name, test, tags: ['$initial' as const] }))

/** Nearly every last view needs it. It brings along what it shares with other code, so that few files have to arrive. */
const markdownGroup = { name: 'markdown', test: /\/markdown-renderer\.tsx$/ }

/**
 * Small pieces that several kinds of late code share, with all that they import. By themselves they would be two hundred
 * files, and each costs the browser more than its content.
 */
const sharedGroup = {
  name: 'shared',
  test: /\/src\/|\/@base-ui\/|\/@floating-ui\/|\/@hugeicons\//,
  minShareCount: 2,
  maxModuleSize: 3000,
}

/**
 * The page's files stand at its end, so that the window has its colour before they are there. The style comes first,
 * since the scripts wait for it.
 */
const filesLast: Plugin = {
  name: 'files-last',
  transformIndexHtml: {
    order: 'post',
    handler(html, { bundle }) {
      const built = (name: RegExp) => Object.keys(bundle ?? {}).find((file) => name.test(file))
      const font = built(/geist-latin-wght-normal.*\.woff2$/)
      const files = html.match(/<link rel="(?:stylesheet|modulepreload)".*?>|<script type="module".*?<\/script>/g) ?? []
      const ordered = files.toSorted((a, b) => Number(b.includes('stylesheet')) - Number(a.includes('stylesheet')))
      const early = built(/early-.*\.js$/)
      if (early) ordered.unshift(`<script type="module" async crossorigin src="/${early}"></script>`)
      if (font) ordered.push(`<link rel="preload" as="font" type="font/woff2" crossorigin href="/${font}">`)
      const rest = files.reduce((text, file) => text.replace(new RegExp(`\\s*${RegExp.escape(file)}`), ''), html)
      return rest.replace('</body>', `  ${ordered.join('\n    ')}\n  </body>`)
    },
  },
}

/** The window stands empty until all of it has run. */
const mostFirstScript = 915_000

/**
 * Most of the first view's script runs at the start, so the browser compiles it on threads of its own, and not one
 * function at a time amid the page's work.
 */
const firstScripts: Plugin = {
  name: 'first-scripts',
  generateBundle: {
    // The hint must be the first line, above whatever others write there.
    order: 'post',
    handler(_, bundle) {
      const page = bundle['index.html']
      const html = page?.type === 'asset' ? String(page.source) : ''
      let size = 0
      for (const [file, chunk] of Object.entries(bundle)) {
        if (chunk.type !== 'chunk' || !html.includes(`"/${file}"`)) continue
        size += chunk.code.length
        chunk.code = `//# allFunctionsCalledOnLoad\n${chunk.code}`
      }
      if (size === 0) this.error('The page asks for no script')
      if (size <= mostFirstScript) return
      this.warn(
        `The first view needs ${size} bytes of script, more than ${mostFirstScript}. What opens later must not be imported by it, but loaded on demand: src/ui/base/common/late-code.ts`,
      )
    },
  },
}

export default defineConfig({
  ...pageBuild,
  root: resolve(import.meta.dirname, 'src/ui'),
  publicDir: false,
  plugins: [...pageBuild.plugins, filesLast, firstScripts, integrationLogos],
  build: {
    ...pageBuild.build,
    outDir: resolve(buildFolder, 'ui'),
    emptyOutDir: true,
    assetsInlineLimit: 0,
    license: process.env.QUILLMAR_PACKAGED === '1',
    // Only the first view's scripts are waited for, and they have a limit of their own above.
    chunkSizeWarningLimit: Infinity,
    // Each style that came later would make the browser compute those of the whole page anew.
    cssCodeSplit: false,
    modulePreload: {
      // Scripts are near, so the long lists of them that each import would carry cost more than they save.
      resolveDependencies: (_, files, { hostType }) =>
        hostType === 'html' ? files : files.filter((file) => file.endsWith('.css')),
    },
    // The page reads its files side by side, each on a thread of its own, so one large one would keep it waiting.
    rolldownOptions: {
      input: resolve(import.meta.dirname, 'src/ui/index.html'),
      output: { codeSplitting: { groups: [...firstGroups, markdownGroup, sharedGroup] } },
    },
  },
})
