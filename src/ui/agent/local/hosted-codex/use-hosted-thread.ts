import { dequal } from 'dequal/lite'
import { useCallback, useEffect, useRef, useState } from 'react'
import {
  type LocalConversationRecord,
  type NativeCodexHistory,
  readLocalConversation,
  readNativeCodexHistory,
} from '#shared/local-agents/records.ts'
import { orNull } from '#shared/readers.ts'
import { pollWhileVisible } from '#ui/base/common/poll-while-visible.ts'
import type { HostedCodexClient } from '#ui/state/local-agents/hosted-codex.ts'
import { mergeNewestNativePage, mergeOlderNativePage } from '#ui/state/local-agents/native-history.ts'

export const refreshMs = 1_500

/** The conversation as it is now: others rename it, link it and choose its model. */
export function useHostedThread(client: HostedCodexClient, first: LocalConversationRecord) {
  const [thread, setThread] = useState(first)
  /** What was asked before the person chose another model would take the choice back. */
  const choices = useRef(0)
  useEffect(
    () =>
      pollWhileVisible(async (signal) => {
        const asked = choices.current
        const next = await client.ask('thread', { threadId: first.id }, readLocalConversation)
        if (!signal.aborted && asked === choices.current) setThread((held) => (dequal(held, next) ? held : next))
      }, refreshMs),
    [client, first.id],
  )
  const chooseModel = useCallback((model: string) => {
    choices.current++
    setThread((held) => ({ ...held, runtime: { ...held.runtime, model } }))
  }, [])
  return { thread, setThread, chooseModel }
}

const readPage = orNull(readNativeCodexHistory)

/** What Codex itself remembers, once somebody else writes there too. */
export function useNativeHistory(client: HostedCodexClient, { id: threadId, relaySourceId }: LocalConversationRecord) {
  const [history, setHistory] = useState<NativeCodexHistory | null>(null)
  const [isUnavailable, setIsUnavailable] = useState(false)
  const isLinked = relaySourceId !== undefined
  useEffect(() => {
    if (!isLinked) return
    return pollWhileVisible(async (signal) => {
      try {
        const page = await client.ask('nativeHistory', { threadId }, readPage)
        if (signal.aborted || !page) return
        setIsUnavailable(false)
        setHistory((held) => mergeNewestNativePage(held, page))
      } catch {
        if (!signal.aborted) setIsUnavailable(true)
      }
    }, refreshMs)
  }, [client, threadId, isLinked])

  const loadOlder = useCallback(
    async (before: NonNullable<NativeCodexHistory['next']>) => {
      const page = await client.ask('nativeHistory', { threadId, before }, readPage)
      if (!page) throw new Error('Could not read older Codex messages.')
      setHistory((held) => mergeOlderNativePage(held, before, page))
    },
    [client, threadId],
  )
  return { history, isUnavailable, loadOlder }
}
