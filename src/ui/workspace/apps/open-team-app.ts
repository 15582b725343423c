import { isWebUrl } from '#shared/checks.ts'
import { mainConversation } from '#shared/keys.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { focusComposer } from '#ui/conversation/composer/composer-focus.ts'
import type { TeamApp } from '#ui/state/api/records.ts'
import type { WorkspaceAccess } from '#ui/state/workspace-context.ts'
import type { BrowserAside } from '../browser/browser-aside.ts'
import { openOutside } from '../browser/open-outside.ts'

const updateMs = 8000

/** Opens the app beside the conversation with the agent that made it, so that the person can ask for changes. */
export async function openTeamApp({ workspace, api }: WorkspaceAccess, aside: BrowserAside, app: TeamApp) {
  const { organizationId } = workspace.getShellSnapshot()
  const { id: siteId, url, author } = app
  if (organizationId === null || !isWebUrl(url)) return
  const authorId = pageBridge.browser && app.can_message_author ? author?.id : undefined
  api
    .teamAppOpened({ organizationId, siteId, view: authorId === undefined ? 'external' : 'frame' })
    .catch(() => undefined)
  if (authorId === undefined) return openOutside(workspace, url)

  await workspace.selectAgent(authorId, { conversationId: app.conversation_id ?? mainConversation })
  const { page, session } = workspace.getShellSnapshot()
  const { navigationGeneration: generation } = session
  if (page?.selected_agent?.id !== authorId || session.state !== 'signed_in' || generation === undefined) return
  focusComposer(authorId)
  const tabId = crypto.randomUUID()
  aside.open('link', { location: 'local', url, tabId })
  const opening = aside.getSnapshot()?.id
  let known = app.deployments_count

  /** The agent publishes anew while the person watches. */
  const follow = async () => {
    if (aside.getSnapshot()?.id !== opening) return clearInterval(timer)
    if (document.hidden || aside.context() === null) return
    const { deployments_count: count } = await api.teamApp({ organizationId, siteId })
    if (count === known) return
    known = count
    // A tab that was closed needs no news.
    await pageBridge.browser?.navigate({ id: tabId, generation, url }).catch(() => clearInterval(timer))
  }
  const timer = setInterval(() => void follow().catch(() => undefined), updateMs)
}
