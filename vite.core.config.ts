import { cpSync, readFileSync } from 'node:fs'
import { resolve } from 'node:path'
import { build, defineConfig, type Plugin, type UserConfig } from 'vite'

const buildFolder = resolve(process.env.QUILLMAR_BUILD_DIR || 'dist')
const isPackaged = process.env.QUILLMAR_PACKAGED === '1'

function nodeBuild(input: Record<string, string>, codeSplitting: boolean): UserConfig {
  return {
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
      sourcemap: !isPackaged,
      // The worker's thread bundles nothing of others.
      license: isPackaged && codeSplitting,
      emptyOutDir: codeSplitting,
      rolldownOptions: {
        input,
        output: {
          entryFileNames: '[name].mjs',
          chunkFileNames: '[name].mjs',
          codeSplitting,
          // The engine keeps the text of all that runs. Names stay, for the traces of errors.
          minify: { compress: false, mangle: false, codegen: true },
        },
      },
    },
  }
}

/** In one file, which the core can hold in memory. */
const cacheWorker: Plugin = {
  name: 'cache-worker',
  async closeBundle() {
    const worker = nodeBuild({ 'cache-worker': 'src/cache-worker/main.ts' }, false)
    await build({ ...worker, configFile: false, logLevel: 'warn' })
  },
}

/** The icons that stay in the panel while no window is open. */
const trayIcons: Plugin = {
  name: 'tray-icons',
  closeBundle: () => cpSync('resources/tray', resolve(buildFolder, 'resources/tray'), { recursive: true }),
}

export default defineConfig({
  ...nodeBuild({ core: 'src/core/entry.ts' }, true),
  plugins: [cacheWorker, trayIcons],
})
