import { parseWebAddress } from '../web-address.ts'

/** A page, file or document that an agent has published. */
export interface ArtefactLink {
  /** The slug of its organization. */
  readonly organization: string
  readonly reference: string
  readonly version?: number
  readonly file?: string
}

const artefactPath = /^\/([a-z][a-z0-9-]*)\/artefacts\/([a-z0-9_-]+)\/?$/

/** What an address of the service says about a published page; null for any other address. */
export function parseArtefactLink(address: string, origin: string): ArtefactLink | null {
  const url = parseWebAddress(address)
  const [, organization, reference] = (url && artefactPath.exec(url.pathname)) ?? []
  if (url?.origin !== origin || !organization || !reference) return null
  const version = url.searchParams.get('version')
  const file = url.searchParams.get('file')
  if (version !== null && !(/^[1-9]\d*$/.test(version) && Number.isSafeInteger(Number(version)))) return null
  return { organization, reference, ...(version && { version: Number(version) }), ...(file && { file }) }
}
