import type { Plugin } from 'vite'
import { deriveCompatVariables } from '../../src/ui/base/appearance/compat-variables.ts'
import { paletteVariables, tokenVariables } from '../../src/ui/base/appearance/palette-variables.ts'
import { defaultTheme } from '../../src/ui/base/appearance/presets.ts'

const declare = (variables: readonly (readonly [name: string, value: string])[]) =>
  variables.map(([name, value]) => `${name}: ${value};`).join(' ')

const styles = `
@theme static { ${declare(tokenVariables(defaultTheme.light))} }
@layer theme {
  :root { ${declare(deriveCompatVariables(defaultTheme.light))} }
  .dark { ${declare(paletteVariables(defaultTheme.dark))} }
}`

/** Writes the colours of the default theme in place of `@palette`, so that the stylesheet knows every colour's name. */
export const paletteStyles: Plugin = {
  name: 'palette-styles',
  enforce: 'pre',
  transform: {
    filter: { id: /\/ui\/styles\.css$/ },
    handler: (code) => ({ code: code.replace('@palette;', styles), map: null }),
  },
}
