import { defineConfig, type OxlintOverride } from 'oxlint'

/** What an area may import besides itself. */
const areas = {
  core: ['platform', 'machine', 'shared', 'bridge'],
  runtime: ['machine', 'shared'],
  machine: ['shared'],
  platform: ['shared'],
  bridge: ['shared'],
  'cache-worker': ['shared'],
  shared: [],
}

/** The rooms of the page, each on top of the next: imports go downwards only. */
const rooms = ['workspace', 'agent', 'conversation', 'state', 'base']

/** Inside the room of one agent: each of these imports only from floors below its own. */
const agentFloors = [
  ['local'],
  ['inspector'],
  ['settings', 'threads'],
  ['relay', 'workflows'],
  ['models', 'integrations', 'documents', 'computer', 'creation'],
  ['panel'],
]

/** The same in the main screen. The files beside these folders put them together, or are read by all of them. */
const workspaceFloors = [
  ['navigation', 'last-view'],
  ['mission-control', 'command-menu', 'roster', 'creation', 'apps', 'account'],
  ['conversation', 'local-agent'],
  ['activity', 'hosted-codex'],
  ['browser'],
  ['side-panel'],
  ['chrome', 'store', 'devices', 'welcome', 'analytics'],
]

/** The same in a conversation and what it is made of. */
const conversationFloors = [
  ['requests'],
  ['transcript', 'composer'],
  ['cards', 'documents', 'markdown', 'voice'],
  ['images', 'integrations'],
]

/** The same in what all screens follow. */
const stateFloors = [['controller', 'local-agents'], ['cache'], ['conversation'], ['delivery'], ['api']]

/** The same among the services of the core. */
const coreFloors = [
  ['bridge', 'roles'],
  ['local-agents'],
  ['device', 'browser'],
  ['mac-computer', 'session', 'navigation', 'updates', 'window', 'web-views'],
  ['cache'],
  ['service', 'setup', 'runtime-archive', 'login-services'],
]

interface Forbidden {
  readonly regex: string
  readonly message: string
}

const relativePatterns: readonly Forbidden[] = [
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

const importRule = (folder: string, allowed: readonly string[], more: readonly Forbidden[] = []): OxlintOverride => ({
  files: [`${folder}/**`],
  rules: {
    'no-restricted-imports': [
      'error',
      {
        patterns: [
          ...relativePatterns,
          ...more,
          {
            group: ['#*/**', ...allowed.map((area) => `!#${area}/**`)],
            message: `${folder} may import only ${allowed.join(', ')}`,
          },
        ],
      },
    ],
  },
})

const belowRoom = (place: number) => [...rooms.slice(place).map((room) => `ui/${room}`), 'shared', 'bridge']

/** Each folder of `area` imports only what `allowed` names, and from the floors below its own. */
const floorRules = (area: string, floors: readonly (readonly string[])[], allowed: readonly string[]) =>
  floors.flatMap((floor, height) =>
    floor.map((name) => {
      const others = floors
        .slice(0, height + 1)
        .flat()
        .filter((other) => other !== name)
      return importRule(`src/${area}/${name}`, allowed, [
        {
          regex: `^((\\.\\./)+|#${area}/)(${others.join('|')})/`,
          message: `${name} may import only what lies below it in ${area}/`,
        },
      ])
    }),
  )

export default defineConfig({
  plugins: ['typescript', 'import', 'react'],
  categories: { correctness: 'error' },
  rules: {
    'import/no-cycle': ['error', { ignoreTypes: false }],
    'typescript/no-floating-promises': 'error',
    // A statement of SQL is one.
    'no-unused-expressions': ['error', { allowTaggedTemplates: true }],
    'typescript/unbound-method': 'off',
  },
  ignorePatterns: ['dist/**', 'node_modules/**', '.dev/**'],
  overrides: [
    ...Object.entries(areas).map(([area, below]) => importRule(`src/${area}`, [area, ...below])),
    importRule('src/ui', ['ui', 'shared', 'bridge']),
    ...rooms.map((room, place) => importRule(`src/ui/${room}`, belowRoom(place))),
    ...floorRules('ui/workspace', workspaceFloors, belowRoom(rooms.indexOf('workspace'))),
    ...floorRules('ui/agent', agentFloors, belowRoom(rooms.indexOf('agent'))),
    ...floorRules('ui/conversation', conversationFloors, belowRoom(rooms.indexOf('conversation'))),
    ...floorRules('ui/state', stateFloors, belowRoom(rooms.indexOf('state'))),
    ...floorRules('core', coreFloors, ['core', ...areas.core]),
  ],
})
