import type { AgentNotification, ConversationTarget } from '#bridge/records.ts'
import { isObject } from '#shared/checks.ts'
import { agentIdPattern } from '#shared/id-patterns.ts'
import type { ReadCredentials, SignIn } from './service/credentials.ts'
import type { Toast } from './toast.ts'

interface NotificationCollaborators {
  readonly credentials: ReadCredentials
  supported(): Promise<boolean>
  /** Whether the main window has the focus. */
  focused(): boolean
  toast(title: string, body: string): Toast
  open(target: ConversationTarget): void
}

export interface DesktopNotifications {
  /** True when the person was shown it and the session is still the same. */
  notify(notification: unknown): Promise<boolean>
  /** Checks the page's scope, then clears one agent's notification or all. */
  clearScope(scope: unknown): void
  clear(): void
  clearAgent(agentId: string): void
  sessionChanged(): void
}

const maxRemembered = 512
const isTextWithin = (value: unknown, limit: number): value is string =>
  typeof value === 'string' && value.length <= limit
const isAgentId = (value: unknown): value is string => typeof value === 'string' && agentIdPattern.test(value)

/** At most one notification for each agent, and never twice for the same message. */
export function createDesktopNotifications(collaborators: NotificationCollaborators): DesktopNotifications {
  const { credentials, supported, focused, toast, open } = collaborators
  const shown = new Map<string, Toast>()
  /** In the order of notifying, so that the oldest can go first. */
  const notified = new Set<string>()
  const agentClears = new Map<string, number>()
  let clears = 0
  let lastSession: SignIn | null = null

  function clear(): void {
    clears++
    agentClears.clear()
    const toasts = [...shown.values()]
    shown.clear()
    notified.clear()
    for (const each of toasts) each.close()
  }

  function clearAgent(agentId: string): void {
    agentClears.set(agentId, (agentClears.get(agentId) ?? 0) + 1)
    const current = shown.get(agentId)
    shown.delete(agentId)
    current?.close()
  }

  function sessionChanged(): void {
    const session = credentials()
    if (session === lastSession) return
    lastSession = session
    clear()
  }

  function checkScope(scope: unknown): Record<string, unknown> {
    const session = credentials()
    const isOwn =
      session && isObject(scope) && scope.userId === session.userId && scope.organizationId === session.organizationId
    if (!isOwn) throw new Error('Notification scope is no longer signed in')
    return scope
  }

  function checkNotification(value: unknown): AgentNotification {
    const { userId, organizationId, agentId, messageId, title, body } = checkScope(value)
    if (
      !isAgentId(agentId) ||
      !isTextWithin(messageId, 500) ||
      messageId === '' ||
      !isTextWithin(title, 255) ||
      !isTextWithin(body, 1000) ||
      typeof organizationId !== 'string'
    ) {
      throw new Error('Invalid agent notification')
    }
    return { userId: userId as string, organizationId, agentId, messageId, title, body }
  }

  /** False when this message was offered before. */
  function remember(key: string): boolean {
    if (notified.has(key)) return false
    notified.add(key)
    if (notified.size > maxRemembered) notified.delete(notified.values().next().value!)
    return true
  }

  return {
    clear,
    clearAgent,
    sessionChanged,
    clearScope(value) {
      const { agentId } = checkScope(value)
      if (agentId === undefined) return clear()
      if (!isAgentId(agentId)) throw new Error('Invalid notification target')
      clearAgent(agentId)
    },
    async notify(value) {
      sessionChanged()
      const { organizationId, agentId, messageId, title, body } = checkNotification(value)
      const key = JSON.stringify([agentId, messageId])
      if (focused() || !remember(key)) return false
      clearAgent(agentId)

      const [session, ownClears, ownAgentClears] = [lastSession, clears, agentClears.get(agentId)]
      const isCurrent = () =>
        clears === ownClears && agentClears.get(agentId) === ownAgentClears && !session?.signal.aborted
      const isPossible = await supported()
      if (!isCurrent()) return false
      if (!isPossible || focused()) {
        // Nobody was told, so the same message may come again.
        notified.delete(key)
        return false
      }
      const notification = toast(title, body)
      const forget = () => {
        if (shown.get(agentId) === notification) shown.delete(agentId)
      }
      notification.onClick(() => {
        if (isCurrent()) open({ organizationId, agentId, conversationId: 'main' })
      })
      notification.onClose(forget)
      shown.set(agentId, notification)
      try {
        return (await notification.show()) && isCurrent()
      } catch (error) {
        if (shown.get(agentId) === notification) clearAgent(agentId)
        throw error
      }
    },
  }
}
