import type { WindowOptions } from '#platform/contract.ts'
import { type CacheAnswer, readCacheRows } from '#shared/cache-protocol.ts'
import { pause } from '#shared/clock.ts'
import { cacheScopeKey } from '#shared/keys.ts'
import {
  lateCodeElement,
  type LastView,
  lastViewElement,
  lastViewRulesElement,
  lastViewTable,
  readLastView,
} from '#shared/last-view.ts'
import type { CacheRegistry } from '../cache/registry.ts'
import type { SessionCredentials } from '../service/credentials.ts'

export interface LastViewStore {
  /** Reads it ahead, while the browser starts. */
  prepare(): void
  /** The page's document with the last view in it, once. Null: the page shows its colour until it is alive. */
  document(): Promise<Uint8Array | null>
  /** Before a sign-out, which a cache that fails or hangs must not hold up. */
  forget(): Promise<void>
}

/** On a busy machine it comes late, and the page itself much later still. */
const documentLimitMs = 3000
const signOutLimitMs = 500

const escapeValue = (text: string) => text.replace(/[&<>"]/g, (sign) => `&#${sign.charCodeAt(0)};`)
/** What closes a tag could end the element. In a style sheet it means the same when it is escaped. */
const escapeStyle = (css: string) => css.replaceAll('</', '<\\/')

const stylesheet = /<link rel="stylesheet"[^>]*href="([^"]*)"[^>]*>/
/** The build puts both behind the content. The first frame waits for them. */
const font = /<link rel="preload"[^>]*>/
const earlyScript = /<script type="module" async.*?<\/script>/

/** A built file, as the code beside it names it. */
const script = /["`/]([^"`/]+\.js)["`]/g
/** What a built file needs before it runs stands at its beginning. The rest need not become text. */
const needs = /^(?:(?:import|export)\b[^;]*;\s*)*/
const longestBeginning = 10_000

const scriptsIn = (text: string) => [...text.matchAll(script)].map(([, name]) => name!)

/** Names the files of the code that came late. Else the page would ask for them only once it runs. */
async function withLateCode(
  document: string,
  lateCode: readonly string[],
  readText: (addressPath: string, longest: number) => Promise<string>,
): Promise<string> {
  const known = new Set(scriptsIn(document))
  const links: string[] = []
  const add = async (code: string): Promise<void> => {
    const names = scriptsIn(code).filter((name) => !known.has(name))
    for (const name of names) {
      known.add(name)
      links.push(`<link rel="modulepreload" crossorigin href="/assets/${name}">`)
    }
    await Promise.all(
      names.map(async (name) => add(needs.exec(await readText(`/assets/${name}`, longestBeginning))![0])),
    )
  }
  await add(lateCode.join())
  return document.replace('</body>', () => `<template id="${lateCodeElement}">${links.join('')}</template></body>`)
}

/** Puts the view into the page's document, with its style, for which the first frame would else have to wait. */
export function documentWith(view: LastView, document: string, css: string): string {
  const { width, height, pixelRatio, isDark, attributes, lateCode, rules, places, html } = view
  const pairs = Object.entries(attributes).map(([name, value]) => `${name}="${escapeValue(String(value))}"`)
  const looksTheSame = [
    `(width: ${width}px) and (height: ${height}px)`,
    `(resolution: ${pixelRatio}dppx)`,
    `(prefers-color-scheme: ${isDark ? 'dark' : 'light'})`,
  ].join(' and ')
  const style = `${escapeStyle(css)}
    #${lastViewElement} { display: none; position: fixed; inset: 0; z-index: 99; animation: 0s 30s forwards last-view-gone }
    #${lastViewElement} *, #${lastViewElement} ::before, #${lastViewElement} ::after { animation: none !important; transition: none !important }
    @keyframes last-view-gone { to { visibility: hidden } }
    @media ${looksTheSame} { #${lastViewElement} { display: block } }`
  const [fontLink = ''] = font.exec(document) ?? []
  const [early = ''] = earlyScript.exec(document) ?? []
  const first = `${fontLink}${early}<link rel="expect" href="#root" blocking="render">`
  return document
    .replace(stylesheet, '')
    .replace(font, '')
    .replace(earlyScript, '')
    .replace(/<html[^>]*>/, () => `<html ${pairs.join(' ')}>`)
    .replace(
      '</head>',
      () => `${first}<style>${style}</style><style id="${lastViewRulesElement}">${escapeStyle(rules)}</style></head>`,
    )
    .replace(
      '<div id="root"',
      (root) =>
        `<div id="${lastViewElement}" data-late-code="${escapeValue(JSON.stringify(lateCode))}" data-places="${escapeValue(places)}">${html}</div>${root} inert aria-hidden="true"`,
    )
}

export function createLastViewStore(collaborators: {
  readonly pageFolder: WindowOptions['pageFolder']
  credentials(): SessionCredentials | null
  restored(): Promise<void>
  cache(): CacheRegistry
  /** Whether a link asks for another view. */
  isElsewhere(): boolean
}): LastViewStore {
  const { pageFolder, credentials, restored, cache, isElsewhere } = collaborators
  let ahead: Promise<Uint8Array | null> = Promise.resolve(null)

  async function request(request: object): Promise<readonly unknown[]> {
    const session = credentials()
    if (!session?.organizationId) return []
    const scope = cacheScopeKey(session.userId, session.organizationId)
    const answer = (await cache().request(scope, { ...lastViewTable, ...request })) as CacheAnswer
    return answer.ok ? readCacheRows(answer.rows) : []
  }

  async function readText(addressPath: string, longest?: number): Promise<string> {
    const bytes = await pageFolder.read(addressPath)
    return bytes ? new TextDecoder().decode(bytes.subarray(0, longest)) : ''
  }

  async function compose(): Promise<Uint8Array | null> {
    const page = readText('/index.html')
    await restored()
    const [[row], document] = await Promise.all([request({ kind: 'load', mode: 'sync-present' }), page])
    const view = readLastView(row)
    // Another build may look different.
    if (!view || !document.includes(`"${view.script}"`)) return null
    const [, address] = stylesheet.exec(document) ?? []
    if (!address) return null
    const [whole, css] = await Promise.all([withLateCode(document, view.lateCode, readText), readText(address)])
    return Buffer.from(documentWith(view, whole, css))
  }

  return {
    prepare() {
      // Without it the start is as it was before there was any.
      ahead = compose().catch(() => null)
    },
    async document() {
      const reading = ahead
      ahead = Promise.resolve(null)
      const document = await Promise.race([reading, pause(documentLimitMs).then(() => null)])
      return isElsewhere() ? null : document
    },
    async forget() {
      const gone = request({ kind: 'write', put: [], remove: [], replace: true }).catch(() => undefined)
      await Promise.race([gone, pause(signOutLimitMs)])
    },
  }
}
