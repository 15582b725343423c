import { buildSettings } from '#shared/build-settings.ts'

const gitHubHost = 'github.com'

export interface AgentAppLink {
  readonly name: string
  readonly site: string
  readonly org: string
}

export interface PullRequestLink {
  readonly owner: string
  readonly repo: string
  readonly number: string
  /** The address without what follows the number. */
  readonly url: string
  readonly title?: string
}

export interface PullRequestDetails {
  readonly status: 'open' | 'draft' | 'merged' | 'closed' | 'unavailable'
  readonly title?: string | undefined
}

const siteHost = new RegExp(
  String.raw`^([a-z\d](?:[a-z\d-]*[a-z\d])?)\.([a-z\d](?:[a-z\d-]*[a-z\d])?)\.${buildSettings.agentSitesDomain.replaceAll('.', String.raw`\.`)}$`,
)

function parsePlainHttps(href: string): URL | null {
  const url = URL.parse(href)
  return url?.protocol === 'https:' && !url.port && !url.username && !url.password ? url : null
}

/** `text` is the link's text when it holds nothing but text. */
export function parseAppLink(href: string, text: string | undefined): AgentAppLink | null {
  const host = parsePlainHttps(href)?.hostname ?? ''
  const [, site, org] = siteHost.exec(host) ?? []
  if (!site || !org) return null
  const label = text?.trim()
  const isName = label && !/^https?:\/\//i.test(label) && !label.startsWith(host)
  const words = site.replaceAll('-', ' ')
  return { name: isName ? label : words.charAt(0).toUpperCase() + words.slice(1), site, org }
}

export function parsePullRequestLink(href: string, text: string): PullRequestLink | null {
  const url = parsePlainHttps(href)
  if (url?.hostname !== gitHubHost) return null
  const [, owner, repo, number] = /^\/([\w.-]+)\/([\w.-]+)\/pull\/(\d+)(?:\/.*)?$/.exec(url.pathname) ?? []
  if (!owner || !repo || !number) return null
  const title = text.trim()
  const names = [`#${number}`, `pr #${number}`, `pr ${number}`, `${repo}#${number}`, `${owner}/${repo}#${number}`]
  const isAddress = /^https?:\/\//i.test(title) || title.startsWith(`${gitHubHost}/`)
  const isTitle = title !== '' && !isAddress && !names.some((name) => name.toLowerCase() === title.toLowerCase())
  return {
    owner,
    repo,
    number,
    url: `https://${gitHubHost}/${owner}/${repo}/pull/${number}`,
    ...(isTitle && { title }),
  }
}
