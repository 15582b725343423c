import { use, useEffect, useEffectEvent, useSyncExternalStore } from 'react'
import { SettingsDialogContext } from '#ui/base/shell/settings-dialogs.ts'
import type { ConversationClient } from '#ui/state/conversation/types.ts'
import { useShell } from '#ui/state/workspace-context.ts'

/** Those that have been shown: a conversation may be open twice, or be opened again. */
const shown = new Set<string>()

/** Carries out what the agent wants to show the person in this window, once. */
export function useUiActions(conversation: ConversationClient, agentName: string): void {
  const openSettings = use(SettingsDialogContext)
  const data = useShell((snapshot) => snapshot.data)
  const uiAction = useSyncExternalStore(
    conversation.subscribeCheckpoints,
    () => conversation.getControlSnapshot().uiAction,
  )
  // Behind an agent of this computer it goes on, but must not take the keyboard from the person there, nor come up later.
  const isHidden = useShell((snapshot) => snapshot.localSurface)
  const show = useEffectEvent(async (action: unknown, signal: AbortSignal) => {
    const options = { label: agentName, data, openSettings }
    const { runUiAction } = await import('./show.ts')
    if (!signal.aborted) signal.addEventListener('abort', runUiAction(action, options))
  })
  useEffect(() => {
    if (!uiAction || shown.has(uiAction.id)) return
    shown.add(uiAction.id)
    if (isHidden) return
    const end = new AbortController()
    // The agent has said in words what it meant to show.
    show(uiAction.action, end.signal).catch(() => undefined)
    return () => end.abort()
  }, [uiAction, isHidden])
}
