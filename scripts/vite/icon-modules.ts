import { createRequire } from 'node:module'
import type { Plugin } from 'vite'

const require = createRequire(import.meta.url)
const iconLine = /export const (\w+) = defineIcon\(\s*figures\.(\w+),\s*'\w+',?\s*\)/g

type Stroke = readonly [tag: string, attributes: Readonly<Record<string, string>>]

/** On a grid of 24 units, nobody sees more than two decimals. */
const shortenPath = (path: string) =>
  path.replace(/\d+\.\d+/g, (number) => String(Math.round(Number(number) * 100) / 100).replace(/^0\./, '.'))

/** As `defineIcon` takes it: without what all strokes have in common, and the plain ones in one path. */
function compact(strokes: readonly Stroke[]) {
  let plain = ''
  const special: Stroke[] = []
  for (const [tag, { stroke: _, strokeWidth: __, ...attributes }] of strokes) {
    const { d, key: ___, strokeLinecap, strokeLinejoin, ...others } = attributes
    const isRound = strokeLinecap === 'round' && strokeLinejoin === 'round'
    if (tag === 'path' && d?.startsWith('M') && isRound && Object.keys(others).length === 0) plain += shortenPath(d)
    else special.push([tag, d ? { ...attributes, d: shortenPath(d) } : attributes])
  }
  return plain ? [plain, ...special] : special
}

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
      // Else the first script would take along the icons of all others.
      moduleSideEffects: false,
    }),
  },
  load: {
    filter: { id: /\?icon=/ },
    handler(id) {
      const query = new URLSearchParams(id.slice(id.indexOf('?')))
      const [name, figure] = [query.get('icon'), query.get('figure')]
      const strokes = JSON.stringify(compact(require(`@hugeicons/core-free-icons/${figure}`)))
      return {
        code: `import { defineIcon } from './define-icon.tsx'
export const ${name} = /* @__PURE__ */ defineIcon(${strokes}, '${name}')`,
        moduleSideEffects: false,
      }
    },
  },
}
