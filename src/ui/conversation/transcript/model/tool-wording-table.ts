export interface ToolWording {
  /** What one finished call did. */
  readonly one: string
  /** What several did; "#" stands for their number. */
  readonly many: string
  /** What a running call does. */
  readonly now: string
  /** A lone finished call names its detail. */
  readonly named: boolean
}

type Row = readonly [label: string, one: string, many?: string, named?: 'named']

/** Without a phrase of their own, several calls did the same thing a number of times. */
const rows: readonly Row[] = [
  ['Run code', 'ran code'],
  ['Run command', 'ran a command', 'ran # commands'],
  ['Read file', 'read a file', 'read # files'],
  ['Write file', 'wrote a file', 'wrote # files'],
  ['Edit file', 'edited a file', 'edited # files'],
  ['Edit files', 'edited files'],
  ['List files', 'listed files'],
  ['Search web', 'searched the web'],
  ['Read web page', 'read a web page', 'read # web pages'],
  ['Use computer', 'used your computer'],
  ['Use browser', 'used the browser'],
  ['Use desktop', 'used the desktop'],
  ['Open in your browser', 'opened a page in your browser', 'opened # pages in your browser'],
  ['View image', 'viewed an image', 'viewed # images'],
  ['Generate image', 'generated an image', 'generated # images'],
  ['Find tools', 'looked for tools'],
  ['Read tool details', 'read tool details'],
  ['Use a tool', 'used a tool', 'used tools # times'],
  ['Search memory', 'searched memory'],
  ['Read memory', 'read memory'],
  ['Recall earlier conversation', 'recalled an earlier conversation', 'recalled # earlier conversations'],
  ['Request confirmation', 'asked for confirmation'],
  ['Request integration enablement', 'asked to enable an integration', 'asked to enable integrations # times'],
  ['Connect integration', 'asked to connect an integration', 'asked to connect integrations # times'],
  ['Request repository access', 'asked for repository access'],
  ['Request agent archive', 'asked to archive an agent', 'asked to archive agents # times'],
  ['Connect Slack', 'asked to connect Slack'],
  ['Schedule reminder', 'scheduled a reminder', 'scheduled # reminders', 'named'],
  ['Create automation', 'created an automation', 'created # automations', 'named'],
  ['Update automation', 'updated an automation', 'updated # automations', 'named'],
  ['Delete automation', 'deleted an automation', 'deleted # automations', 'named'],
  ['Run automation', 'ran an automation', 'ran # automations', 'named'],
  ['Check automations', 'checked your automations', undefined, 'named'],
  ['Manage automations', 'managed automations', undefined, 'named'],
  ['Schedule next check', 'scheduled the next check', undefined, 'named'],
  ['Send wake-up', 'sent a wake-up', 'sent # wake-ups', 'named'],
  ['Read automation notes', 'read automation notes', undefined, 'named'],
  ['Save automation notes', 'saved automation notes', undefined, 'named'],
  ['Record check result', 'recorded a check result', 'recorded # check results', 'named'],
  ['List agents', 'listed agents'],
  ['List conversations', 'listed conversations'],
  ['Read conversation', 'read a conversation', 'read # conversations'],
  ['Search conversations', 'searched conversations'],
  ['Start conversation', 'started a conversation', 'started # conversations'],
  ['Start subagent', 'started a thread', 'started # threads'],
  ['Check conversation status', 'checked a conversation', 'checked conversations # times'],
  ['Manage conversations', 'managed conversations'],
  ['Check subagents', 'checked threads'],
  ['Check integrations', 'checked integrations'],
  ['Browse integrations', 'browsed integrations'],
  ['Update shared account', 'updated a shared account', 'updated # shared accounts'],
  ['Find app tools', 'found app tools'],
  ['Read app tool details', 'read app tool details', 'read # app tool details'],
  ['Use app', 'used an app', 'used apps # times', 'named'],
  ['Find team agents', 'found team agents'],
  ['Message team agent', 'messaged a team agent', 'messaged team agents # times'],
  ['Read team agent reply', 'read a team agent reply', 'read # team agent replies'],
  ['List Slack channels', 'listed Slack channels'],
  ['Read Slack messages', 'read Slack messages'],
  ['Read Slack message', 'read a Slack message', 'read # Slack messages'],
  ['Send Slack message', 'sent a Slack message', 'sent # Slack messages'],
  ['Check Slack delivery', 'checked a Slack delivery', 'checked # Slack deliveries'],
  ['Check character', 'checked its character'],
  ['Generate character', 'generated a character'],
  ['List repositories', 'listed repositories'],
  ['Search repositories', 'searched repositories'],
  ['Check out repository', 'checked out a repository', 'checked out # repositories'],
  ['Use GitHub', 'used GitHub'],
  ['Read GitHub', 'read from GitHub'],
  ['Update GitHub', 'made a GitHub change', 'made # GitHub changes'],
  ['List GitHub subscriptions', 'listed GitHub subscriptions'],
  ['Subscribe to GitHub events', 'subscribed to GitHub events'],
  ['Unsubscribe from GitHub events', 'unsubscribed from GitHub events'],
  ['Subscribe to signals', 'subscribed to signals'],
  ['List signal subscriptions', 'listed signal subscriptions'],
  ['Unsubscribe from signals', 'unsubscribed from signals'],
  ['Check event history', 'checked event history'],
  ['Report event outcome', 'reported an event outcome', 'reported # event outcomes'],
  ['Run workflow', 'ran a workflow', 'ran # workflows'],
  ['Check workflow runs', 'checked workflow runs'],
  ['Manage workflow triggers', 'updated workflow triggers'],
  ['Publish work result', 'published a work result', 'published # work results'],
  ['Read work result', 'read a work result', 'read # work results'],
  ['Publish to library', 'published to the library', 'published # items to the library'],
  ['Deploy site', 'deployed a site', 'deployed # sites', 'named'],
  ['List sites', 'listed sites'],
  ['Change site visibility', 'changed who can see a site', 'changed site visibility # times', 'named'],
  ['Delete site', 'deleted a site', 'deleted # sites', 'named'],
  ['Set site secret', 'set a site secret', 'set # site secrets', 'named'],
  ['Open site', 'opened a site', 'opened sites # times', 'named'],
  ['Manage site access keys', 'updated site access keys', undefined, 'named'],
  ['Use site tools', 'used site tools', undefined, 'named'],
  ['List team apps', 'listed team apps'],
  ['Publish team app', 'published a team app', 'published # team apps', 'named'],
  ['Install team app', 'installed a team app', 'installed # team apps', 'named'],
  ['Manage sandbox', 'managed the sandbox'],
  ['Create sandbox', 'created a sandbox', 'created # sandboxes'],
  ['Open sandbox preview', 'opened a sandbox preview', 'opened # sandbox previews'],
  ['Delete sandbox', 'deleted a sandbox', 'deleted # sandboxes'],
]

/** Verbs whose participle is not their past form with "ing" in place of "ed". */
const participles: Readonly<Record<string, string>> = {
  ran: 'running',
  read: 'reading',
  wrote: 'writing',
  sent: 'sending',
  found: 'finding',
  made: 'making',
  set: 'setting',
}

function toParticiple(phrase: string): string {
  const [verb = '', ...rest] = phrase.split(' ')
  return [participles[verb] ?? verb.replace(/ed$/, 'ing'), ...rest].join(' ')
}

export const toolWordingTable: ReadonlyMap<string, ToolWording> = new Map(
  rows.map(([label, one, many = `${one} # times`, named]) => [
    label,
    { one, many, now: toParticiple(one), named: named === 'named' },
  ]),
)
