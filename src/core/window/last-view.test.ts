import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { CacheRequest } from '#shared/cache-protocol.ts'
import { openPageFolder } from '#platform/page-folder.ts'
import { cacheScopeKey } from '#shared/keys.ts'
import type { LastView } from '#shared/last-view.ts'
import type { SessionCredentials } from '../service/credentials.ts'
import { makeTemporaryFolder } from '../testing/temporary-folder.ts'
import { createLastViewStore } from './last-view.ts'

const page = `<!doctype html><html lang="en"><head></head><body><div id="root"></div>
  <link rel="stylesheet" href="/assets/style.css"><script type="module" src="/new.js"></script></body></html>`

const ada: SessionCredentials = { token: 'one', userId: 'ada', organizationId: 'org' }

test('the last view is for its own user, in its own build, until the sign-out', async () => {
  const pageFolder = await makeTemporaryFolder()
  await mkdir(join(pageFolder, 'assets'))
  await writeFile(join(pageFolder, 'assets', 'style.css'), 'p::before{content:"</style>"}')
  await writeFile(join(pageFolder, 'assets', 'late.js'), 'import{a}from"./more.js";import("./later.js")')
  await writeFile(join(pageFolder, 'assets', 'more.js'), 'export let a')
  await writeFile(join(pageFolder, 'index.html'), page)
  const view: LastView = {
    id: 'window',
    script: '/new.js',
    width: 800,
    height: 600,
    pixelRatio: 1,
    isDark: false,
    attributes: { style: 'color:"$&"' },
    lateCode: ['()=>import(`./late.js`)'],
    rules: '',
    places: '',
    html: '<p>A secret for $1</p>',
  }
  const caches = new Map<string, readonly unknown[]>([[cacheScopeKey('ada', 'org'), [view]]])
  let session: SessionCredentials | null = ada
  let isElsewhere = false
  const store = createLastViewStore({
    pageFolder: openPageFolder(pageFolder),
    credentials: () => session,
    restored: async () => undefined,
    cache: () => ({
      async request(scope, request) {
        if ((request as CacheRequest).kind === 'write') caches.delete(scope)
        return { ok: true, rows: new TextEncoder().encode(JSON.stringify(caches.get(scope) ?? [])) }
      },
      close: async () => undefined,
    }),
    isElsewhere: () => isElsewhere,
  })
  const nextStart = async () => {
    store.prepare()
    const document = await store.document()
    return document && new TextDecoder().decode(document)
  }

  const shown = await nextStart()
  expect(shown).toContain('<p>A secret for $1</p></div><div id="root" inert aria-hidden="true">')
  expect(shown).toContain('<html style="color:&#34;$&#38;&#34;">')
  expect(shown).toContain('p::before{content:"<\\/style>"}')
  expect([...shown!.matchAll(/modulepreload".*?href="(.*?)"/g)].map(([, file]) => file)).toEqual([
    '/assets/late.js',
    '/assets/more.js',
  ])
  // A reload shows the page as it is.
  expect(await store.document()).toBeNull()

  isElsewhere = true
  expect(await nextStart()).toBeNull()
  isElsewhere = false
  for (const other of [{ ...ada, userId: 'eve' }, { ...ada, organizationId: 'other' }, null]) {
    session = other
    expect(await nextStart()).toBeNull()
  }
  session = ada
  for (const row of [{ ...view, script: '/old.js' }, { ...view, html: null }, 'no record']) {
    caches.set(cacheScopeKey('ada', 'org'), [row])
    expect(await nextStart()).toBeNull()
  }
  caches.set(cacheScopeKey('ada', 'org'), [view])
  await store.forget()
  expect(await nextStart()).toBeNull()
})
