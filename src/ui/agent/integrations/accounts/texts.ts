import type { AppConnection, ProviderIdentity } from '#ui/state/api/records.ts'

/** For the start of a sentence. An address keeps its letters. */
const upperFirst = (text: string): string => (text.includes('@') ? text : text.charAt(0).toUpperCase() + text.slice(1))

const labelsOf = (identity: ProviderIdentity | undefined): string[] =>
  identity?.status === 'verified'
    ? [identity.account_label, identity.workspace_label].filter((label) => label !== undefined)
    : []

/** Who the account is at its app, as far as that is certain. */
export const verifiedAccountLabel = ({ provider_identity: identity }: AppConnection): string | null =>
  labelsOf(identity)[0] ?? null

/** The same with all that is known. */
export const verifiedIdentity = ({ provider_identity: identity }: AppConnection): string =>
  labelsOf(identity).join(' · ')

/** Whose account it is, to stand before its name. */
function connectionOwner(connection: AppConnection): string {
  const label = verifiedAccountLabel(connection)
  if (label) return `${label}’s`
  if (connection.connected_by_you) return 'your'
  if (connection.connected_by) return `${connection.connected_by}’s`
  return connection.ownership === 'personal' ? 'a teammate’s' : 'the team’s'
}

function pausedByAdminDetail(connection: AppConnection): string {
  const owner = connectionOwner(connection)
  const account = owner === 'the team’s' ? 'team account' : `${owner} team account`
  return `Turned off by an admin · ${upperFirst(account)}`
}

function signInOf({ connected_by_you: isYours, connected_by: name }: AppConnection): string {
  return isYours ? 'your sign-in' : `${name}’s sign-in`
}

/** What an account is to the agent, in one line. */
function accountSummary(connection: AppConnection, isPrivateAgent: boolean): string {
  const { enabled, ownership, slack_as_you: postsAsYou, connected_by: connectedBy } = connection
  if (postsAsYou && enabled) return 'Posts as you in Slack'
  const isPersonal = ownership === 'personal'
  const isForAll = !isPrivateAgent && enabled
  let head = isForAll ? 'One team account for everyone' : 'Team account'
  if (isPersonal) {
    const kind = connection.connected_by_you ? 'Your account' : 'A teammate’s account'
    head = isForAll ? `${kind}, for everyone` : kind
  }
  const label = verifiedAccountLabel(connection)
  if (label) return `${head} · ${label}`
  return !isPersonal && connectedBy ? `${head} · ${signInOf(connection)}` : head
}

/** Why an account cannot be used, and who can mend it. */
export function connectionStatusDetail(connection: AppConnection, pendingText: string): string {
  const { status, ownership, connected_by: connectedBy } = connection
  if (connection.provider_disabled_reason) return connection.provider_disabled_reason
  if (status === 'pending') return pendingText
  if (status === 'error') return 'Sign-in didn’t finish'
  const what = status === 'expired' ? 'expired' : 'was disconnected'
  const base = `${upperFirst(connectionOwner(connection))} sign-in ${what}`
  if (connection.can_reconnect || connection.can_delete) return base
  if (ownership === 'organization') return `${base} · Ask an admin`
  return connectedBy ? `${base} · Ask ${connectedBy}` : base
}

/** What it means that the agent may or may not use an account. */
export function accessExplanation(connection: AppConnection, agent: string): string | null {
  const { access, name } = connection
  const account = `${connectionOwner(connection)} ${name}`
  if (connection.slack_as_you && access !== 'paused' && access !== 'not_allowed')
    return `${agent} posts in Slack as you with this account. Change or disconnect it in ${agent}’s Slack settings.`
  switch (access) {
    case 'paused':
      return `An admin turned ${account} off for every agent. It stays connected, and an admin can turn it back on in Integrations.`
    case 'automatic':
      return `${agent} uses ${account} while only you can chat with it.`
    case 'on':
      return `${agent} uses ${account}. Anyone who chats with ${agent} can ask it to work there.`
    case 'off':
      return `Turn it on to let ${agent} use ${account}. Anyone who chats with ${agent} could then ask it to work there.`
    case 'not_allowed':
      return `Your org lets shared agents use only team accounts, so ${agent} can’t use ${account}. Ask an admin to add a team account, or make ${agent} private.`
    default:
      return null
  }
}

/** What stands below the name of an account that works. */
export function connectionDetail(connection: AppConnection, isPrivateAgent: boolean): string {
  if (connection.provider_disabled_reason) return connection.provider_disabled_reason
  if (connection.access === 'paused') return pausedByAdminDetail(connection)
  if (connection.access === 'not_allowed') return 'Your org allows team accounts only'
  return accountSummary(connection, isPrivateAgent)
}

export const canManageConnection = ({ can_reconnect, can_delete, can_disconnect }: AppConnection): boolean =>
  Boolean(can_reconnect || can_delete || can_disconnect)

export const manageConnectionLabel = ({ can_reconnect: canReconnect }: AppConnection): string =>
  canReconnect ? 'Reconnect' : 'Manage account'

/** The path of the web page that lists the accounts, searched for this one. */
export const accountsPageUrl = (accountsPath: string, { name }: AppConnection): string =>
  `${accountsPath}?${new URLSearchParams({ integrations_q: name })}`

/** Completes "… can ask it to". */
const permissions: Readonly<Record<string, string>> = {
  gmail: 'read your email and send email as you',
  outlook: 'read your email, send email as you and change your calendar',
  googlecalendar: 'see your calendar and add or change events',
  googledrive: 'open, edit and share your files',
  googlesheets: 'read and edit your spreadsheets',
  googledocs: 'read and edit your documents',
  notion: 'read and edit your pages',
  linear: 'read issues and create or comment on them as you',
  github: 'read your repositories and act on them as you',
  slack: 'read your messages and post as you',
}

export const connectionPermission = (toolkit: string, name: string): string =>
  Object.hasOwn(permissions, toolkit) ? permissions[toolkit]! : `use your ${name} as you`
