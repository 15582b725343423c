import { isOneOf, isText } from '#shared/checks.ts'
import { parsePullRequestLink, type PullRequestDetails } from '#ui/conversation/markdown/links.ts'
import type { ListedRecord } from '#ui/state/api/records.ts'

const statuses = ['open', 'draft', 'merged', 'closed', 'unavailable'] as const
const longestTitle = 300

export function readPullRequests(items: readonly ListedRecord[]): Map<string, PullRequestDetails> {
  const details = new Map<string, PullRequestDetails>()
  for (const { url, status, title } of items) {
    const link = typeof url === 'string' && parsePullRequestLink(url, '')
    if (!link || !isOneOf(statuses, status)) continue
    details.set(link.url, { status, title: isText(title, longestTitle) ? title : undefined })
  }
  return details
}
