import { resolve } from 'node:path'
import { defineConfig } from 'vite'
import { runtimeArchive } from './scripts/vite/runtime-archive.ts'

const buildFolder = resolve(process.env.QUILLMAR_BUILD_DIR || 'dist')

/** The programs beside the application: one file, since an archive of many would take longer to check and install. */
export default defineConfig({
  publicDir: false,
  plugins: [
    runtimeArchive({ resources: resolve(buildFolder, 'resources'), pinFile: resolve(buildFolder, 'runtime.json') }),
  ],
  ssr: { noExternal: true },
  build: {
    ssr: true,
    // The archive is all that is left of it.
    write: false,
    target: 'node26',
    rolldownOptions: {
      input: { service: 'src/runtime/main.ts' },
      output: { codeSplitting: false },
    },
  },
})
