import { dequal } from 'dequal/lite'
import { useRef, useState } from 'react'
import { useAction } from '#ui/base/common/use-action.ts'
import { AgentAvatar } from '#ui/base/avatars/agent-avatar.tsx'
import type { PixelChoice } from '#ui/base/avatars/generate.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { refreshAgent } from '../../panel/refresh-agent.ts'
import { usePanelAgent } from '../../panel/use-panel-agent.ts'
import { describedDesign, designPartNames, readDesign } from './design.ts'
import { DesignChoice } from './design-choice.tsx'

interface AvatarFormProps {
  /** Begins with a character for these words. */
  description?: string | null
  /** The agent has it now. */
  onSaved?: () => void
}

/** Composes the agent's character. */
export function AvatarForm({ description = null, onSaved }: AvatarFormProps) {
  const { api, data, call, agent } = usePanelAgent()
  const { pending, error, clearError, run } = useAction()
  const [changed, setChanged] = useState(description === null ? null : describedDesign(description))
  const sent = useRef<{ readonly design: PixelChoice; readonly key: string } | null>(null)
  const saved = readDesign(agent.avatar)
  const design = changed ?? saved
  const isChanged = !dequal(design, saved)
  const disabled = pending || !agent.can_manage

  async function save() {
    // The answer to the same design may have been lost on its way.
    if (!dequal(sent.current?.design, design)) sent.current = { design, key: crypto.randomUUID() }
    const { key } = sent.current!
    const isSaved = await run(async () => {
      await api.avatars.generate({ ...call, key, body: { pixel_design: { ...design } } })
      sent.current = null
      // It is saved, whether or not the rest of the window can be told of it now.
      await refreshAgent(data, agent.id).catch(() => undefined)
    }, 'Could not change the avatar.')
    if (!isSaved) return
    setChanged(null)
    onSaved?.()
  }

  return (
    <form
      onSubmit={(event) => {
        event.preventDefault()
        if (isChanged && !disabled) void save()
      }}
      className="flex flex-col gap-4"
    >
      {/* It stays in view while the person looks through the rest. */}
      <div className="sticky top-0 z-1 flex items-end gap-2 rounded-xl bg-surface-sunken p-3">
        <AgentAvatar agent={{ id: agent.id, avatar: design }} playful className="m-1 me-auto size-20" />
        {isChanged && (
          <Button variant="ghost" size="compact" disabled={pending} onClick={() => setChanged(null)}>
            Discard
          </Button>
        )}
        <Button type="submit" variant="primary" size="compact" busy={pending} disabled={!isChanged || disabled}>
          {pending ? 'Saving…' : 'Save'}
        </Button>
      </div>
      {agent.can_manage === false && (
        <Text as="p" size="sm" tone="muted">
          Only this agent’s managers can change its avatar.
        </Text>
      )}
      {error && (
        <Callout tone="danger" role="alert">
          {error}
        </Callout>
      )}
      {designPartNames.map((part) => (
        <DesignChoice
          key={part}
          {...{ part, design, disabled }}
          agentId={agent.id}
          onChange={(next) => {
            clearError()
            setChanged(next)
          }}
        />
      ))}
    </form>
  )
}
