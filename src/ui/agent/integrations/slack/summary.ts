import type { SlackSettings } from '#ui/state/api/channel-records.ts'

/** As its own bot, or as a person. */
export type SlackWay = 'bot' | 'you'

const wayOf = (mode: string | undefined): SlackWay | null => (mode === 'bot' || mode === 'you' ? mode : null)

export interface ChosenWay {
  readonly way: SlackWay | null
  /** The service keeps it. Else it is only what this screen shows. */
  readonly isStored: boolean
}

export function chosenWay({ as_you: asYou, app }: SlackSettings, chosenHere: SlackWay | null): ChosenWay {
  if (!asYou) return { way: 'bot', isStored: false }
  const stored = wayOf(asYou.mode)
  if (stored && asYou.can_manage) return { way: stored, isStored: true }
  const known = app.prepared || app.connected ? 'bot' : asYou.account ? 'you' : null
  return { way: chosenHere ?? stored ?? known, isStored: false }
}

export const slackWorkspace = ({ as_you: asYou, workspace_name: name }: SlackSettings): string =>
  asYou?.account?.workspace ?? name ?? 'Slack'

/** Where the set-up stands, in one line. */
export function slackState(settings: SlackSettings, agent: string): string {
  const { disabled_reason: disabledReason, as_you: asYou, app } = settings
  if (disabledReason) return disabledReason
  if (asYou?.posting && asYou.account) return `Posting as ${asYou.account.name} in ${slackWorkspace(settings)}`
  if (asYou?.posting) return 'Reconnect your Slack account to keep posting'
  if (app.connected) return 'Bot connected'
  return asYou ? `Connect ${agent} to Slack` : `Set up a Slack bot for ${agent}`
}

/** For the list of everything that can be set up. */
export function slackSummary({ as_you: asYou, app, workspace_name: workspace }: SlackSettings): string {
  if (asYou?.posting) return asYou.account ? `Connected as ${asYou.account.name}` : 'Reconnect Slack account'
  return app.connected ? (workspace ?? 'Connected') : 'Not connected'
}
