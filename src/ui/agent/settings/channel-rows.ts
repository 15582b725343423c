import { emailChannel, slackSettings } from '#ui/state/api/channel-records.ts'
import type { AppConnectionsPage } from '#ui/state/api/records.ts'
import { slackSummary } from '../integrations/slack/summary.ts'
import type { SetupRowInfo } from '../panel/setup-list.tsx'

/** What the list says of the ways to reach the agent. One that the agent does not have is left out. */
export function channelRows(page: AppConnectionsPage | null | undefined): {
  readonly slack?: SetupRowInfo
  readonly email?: SetupRowInfo
} {
  const slack = slackSettings(page?.slack)
  const email = emailChannel(page?.email)
  return {
    ...(slack && { slack: { state: slackSummary(slack) } }),
    ...(email && { email: { state: email.address ?? 'Being set up' } }),
  }
}
