import { createRequire } from 'node:module'
import type { Plugin } from 'vite'

const require = createRequire(import.meta.url)
const iconLine = /export const (\w+) = defineIcon\(\s*figures\.(\w+),\s*'\w+',?\s*\)/g

/** On a grid of 24 units, nobody sees more than two decimals. */
const fineDecimals = /(\.\d\d)\d+/g

/**
 * Gives each icon a module of its own. So a script holds only the icons that it shows, and the thousands of the icon
 * set are never read.
 */
export const iconModules: Plugin = {
  name: 'icon-modules',
  enforce: 'pre',
  config: () => ({ optimizeDeps: { exclude: ['@hugeicons/core-free-icons'] } }),
  transform: {
    filter: { id: /\/kit\/icons\/icons\.ts$/ },
    handler: (code, id) => ({
      code: code
        .replace(/^import \* as figures .*/m, '')
        .replace(iconLine, (_, name, figure) => `export { ${name} } from '${id}?icon=${name}&figure=${figure}'`),
      map: null,
    }),
  },
  load: {
    filter: { id: /\?icon=/ },
    handler(id) {
      const query = new URLSearchParams(id.slice(id.indexOf('?')))
      const [name, figure] = [query.get('icon'), query.get('figure')]
      const strokes = JSON.stringify(require(`@hugeicons/core-free-icons/${figure}`)).replace(fineDecimals, '$1')
      return {
        code: `import { defineIcon } from './define-icon.tsx'
export const ${name} = /* @__PURE__ */ defineIcon(${strokes}, '${name}')`,
        moduleSideEffects: false,
      }
    },
  },
}
