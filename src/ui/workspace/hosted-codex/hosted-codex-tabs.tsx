import { type Ref, useMemo } from 'react'
import { type LocalConversationRecord, readLocalConversation } from '#shared/local-agents/records.ts'
import { focusComposer } from '#ui/conversation/composer/composer-focus.ts'
import type { HostedCodexThread } from '#ui/state/controller/types.ts'
import { useWorkspace } from '#ui/state/workspace-context.ts'
import { ConversationTabStrip } from '../chrome/conversation-tab-strip.tsx'

export const hostedPanelId = (orletId: string) => `hosted-codex-${orletId}`

export interface HostedCodexTabsProps {
  orletId: string
  threads: readonly LocalConversationRecord[]
  /** The one that is shown. */
  selected: HostedCodexThread | null
  /** Gets the place beside the tabs. */
  end?: Ref<HTMLElement>
}

/** What an agent has with Codex on this computer, the oldest first. */
export function HostedCodexTabs({ orletId, threads, selected, end }: HostedCodexTabsProps) {
  const { workspace } = useWorkspace()
  const shown = useMemo(() => readLocalConversation(selected), [selected])
  const isListed = !shown || threads.some(({ id }) => id === shown.id)
  const all = isListed ? threads : [shown, ...threads]
  return (
    <ConversationTabStrip
      tabs={all.toReversed().map(({ id, name }) => ({ id, title: name, harness: 'codex' }))}
      selected={selected?.id ?? null}
      panelId={hostedPanelId(orletId)}
      onSelect={(id) => {
        const thread = all.find((each) => each.id === id)
        if (!thread || id === selected?.id) return
        workspace.showHostedCodex(orletId, { creating: false, thread: { ...thread } })
        focusComposer(orletId)
      }}
      end={end && <span ref={end} className="ms-auto flex min-w-0 shrink-0 items-center gap-2 ps-3" />}
    />
  )
}
