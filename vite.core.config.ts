import { readFileSync } from 'node:fs'
import { resolve } from 'node:path'
import { defineConfig } from 'vite'

const buildFolder = resolve(process.env.QUILLMAR_BUILD_DIR ?? 'dist')

export default defineConfig({
  publicDir: false,
  define: {
    'process.env.QUILLMAR_PACKAGED': JSON.stringify(process.env.QUILLMAR_PACKAGED ?? ''),
    // Digests of the archive that was built before.
    'process.env.QUILLMAR_RUNTIME': JSON.stringify(readFileSync(resolve(buildFolder, 'runtime.json'), 'utf8')),
  },
  ssr: { noExternal: true },
  build: {
    ssr: true,
    outDir: resolve(buildFolder, 'core'),
    target: 'node26',
    sourcemap: true,
    emptyOutDir: true,
    rolldownOptions: {
      input: { core: 'src/core/entry.ts', 'cache-worker': 'src/cache-worker/main.ts' },
      output: { entryFileNames: '[name].mjs', chunkFileNames: '[name].mjs' },
    },
  },
})
