import { defineConfig, type OxlintOverride } from 'oxlint'

/** What an area may import besides itself. */
const areas = {
  core: ['platform', 'shared', 'bridge'],
  platform: ['shared'],
  bridge: ['shared'],
  'cache-worker': ['shared'],
  shared: [],
}

/** The rooms of the page, each on top of the next: imports go downwards only. */
const rooms = ['workspace', 'agent', 'conversation', 'state', 'base']

const relativePatterns = [
  {
    regex: `^(\\.\\./)+(${[...Object.keys(areas), 'ui'].join('|')})/`,
    message: 'between areas write #area/',
  },
  {
    // "conversation" is missing: other rooms have a folder of that name too.
    regex: '^(\\.\\./)+(workspace|agent|state|base)/',
    message: 'between rooms write #ui/room/',
  },
]

const importRule = (folder: string, allowed: readonly string[]): OxlintOverride => ({
  files: [`${folder}/**`],
  rules: {
    'no-restricted-imports': [
      'error',
      {
        patterns: [
          ...relativePatterns,
          {
            group: ['#*/**', ...allowed.map((area) => `!#${area}/**`)],
            message: `${folder} may import only ${allowed.join(', ')}`,
          },
        ],
      },
    ],
  },
})

export default defineConfig({
  plugins: ['typescript', 'import', 'react'],
  categories: { correctness: 'error' },
  rules: {
    'import/no-cycle': ['error', { ignoreTypes: false }],
    'typescript/no-floating-promises': 'error',
    'typescript/unbound-method': 'off',
  },
  ignorePatterns: ['dist/**', 'node_modules/**', '.dev/**'],
  overrides: [
    ...Object.entries(areas).map(([area, below]) => importRule(`src/${area}`, [area, ...below])),
    importRule('src/ui', ['ui', 'shared', 'bridge']),
    ...rooms.map((room, place) =>
      importRule(`src/ui/${room}`, [...rooms.slice(place).map((below) => `ui/${below}`), 'shared', 'bridge']),
    ),
  ],
})
