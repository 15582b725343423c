import { useId, useRef, useState } from 'react'
import { Button } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { Select } from '#ui/base/kit/select.tsx'
import { SettingsRow, SettingsSection } from '#ui/base/kit/settings-layout.tsx'
import { Switch } from '#ui/base/kit/switch.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { SharingReview } from '#ui/state/api/sharing-records.ts'
import { usePanelAgent } from '../../panel/use-panel-agent.ts'
import { ManagersSetting } from './managers.tsx'
import { ShareReviewPanel } from './share-review.tsx'
import { type SharingChange, useSharingChange } from './use-sharing-change.ts'
import { AlwaysAllowedWrites } from './write-permissions.tsx'

const teamRoles = [
  {
    value: 'collaborator',
    label: 'Chat with it',
    description: 'You and managers change its apps, secrets and settings',
  },
  {
    value: 'manager',
    label: 'Chat and change settings',
    description: 'Everyone can change its apps, secrets and settings',
  },
] as const

/** Who can use an agent, who manages it, and what it may do without asking. */
export function SharingSettings() {
  const { agent } = usePanelAgent()
  if (agent.sharing_version === undefined || agent.visibility === undefined) return null
  if (agent.sharing_fixed) {
    return (
      <SettingsRow
        title="Shared with Project"
        description="This agent follows its Project’s audience and cannot be made private."
      />
    )
  }
  return (
    <div className="flex flex-col gap-6">
      <Audience />
      {agent.can_manage && <AlwaysAllowedWrites />}
    </div>
  )
}

function Audience() {
  const { agent } = usePanelAgent()
  const change = useSharingChange()
  const { review, failed, open, close } = useShareReview(change)
  const switchId = useId()
  const isShared = agent.visibility === 'organization'
  const canManage = agent.can_manage_sharing ?? agent.can_manage ?? false
  const isBusy = change.status !== 'idle'
  const { managers = [] } = agent

  async function share(keepConnections: Parameters<SharingChange['share']>[1]) {
    if (await change.share('organization', keepConnections)) close()
  }

  return (
    <SettingsSection
      title="Team"
      action={
        isBusy &&
        !change.error &&
        !review && (
          <Text role="status" tone="muted">
            Updating sharing…
          </Text>
        )
      }
    >
      <SettingsRow
        htmlFor={switchId}
        title="Share with team"
        description={
          isShared
            ? 'Team members can chat with it and control its browser and desktop. Each app in Integrations says whose account it uses.'
            : 'Only you and people you grant access can use it.'
        }
      >
        <Switch
          tone="neutral"
          id={switchId}
          checked={isShared || review !== null}
          disabled={!canManage || isBusy}
          onCheckedChange={(isOn) => {
            if (isOn) void open()
            else if (review) close()
            else void change.share('private')
          }}
        />
      </SettingsRow>
      {!canManage && (
        <Text as="p" size="sm" tone="muted">
          Only this agent’s owner and managers can change who uses it.
        </Text>
      )}
      {change.error && (
        <Callout
          tone="danger"
          description={change.error}
          action={
            <Button variant="outline" size="compact" onClick={() => void change.refresh()}>
              Refresh sharing
            </Button>
          }
        />
      )}
      {failed && (
        <Callout
          tone="danger"
          description={`Couldn’t check which accounts ${agent.name} uses, so it wasn’t shared.`}
          action={
            <Button variant="outline" size="compact" onClick={() => void open()}>
              Try again
            </Button>
          }
        />
      )}
      {review === 'loading' && (
        <Text as="p" role="status" tone="muted" breakWords>
          Checking which of your accounts {agent.name} uses…
        </Text>
      )}
      {review && review !== 'loading' && (
        <ShareReviewPanel
          agentName={agent.name}
          review={review}
          isSharing={change.status === 'saving'}
          disabled={isBusy}
          onCancel={close}
          onShare={(keepConnections) => void share({ keepConnections })}
        />
      )}
      {!review && isShared && agent.team_role && (
        <TeamRole canManage={canManage} disabled={isBusy} onChange={(teamRole) => void share({ teamRole })} />
      )}
      {!review && (isShared || managers.length > 0) && (
        <ManagersSetting canManageSharing={canManage} disabled={isBusy} />
      )}
    </SettingsSection>
  )
}

interface TeamRoleProps {
  canManage: boolean
  disabled: boolean
  onChange: (role: string) => void
}

function TeamRole({ canManage, disabled, onChange }: TeamRoleProps) {
  const { agent } = usePanelAgent()
  const labelId = useId()
  return (
    <div className="flex flex-col gap-2">
      <div>
        <Text as="p" id={labelId} weight="medium">
          Teammates can
        </Text>
        <Text as="p" tone="muted" breakWords>
          {agent.team_role === 'manager'
            ? 'Everyone on the team manages it.'
            : `Only ${canManage ? 'you' : 'its owner'} and managers change ${agent.name}’s apps, secrets and settings.`}
        </Text>
      </div>
      <Select
        block
        aria-labelledby={labelId}
        options={teamRoles}
        value={agent.team_role ?? null}
        disabled={!canManage || disabled}
        onValueChange={(role) => role !== agent.team_role && onChange(role)}
      />
    </div>
  )
}

/** Looks which accounts are concerned before the team gets access. Without any, the agent is shared at once. */
function useShareReview({ share }: SharingChange) {
  const { api, call, agent } = usePanelAgent()
  const [state, setState] = useState<{
    readonly version: number
    readonly review: SharingReview | 'loading' | 'failed'
  }>()
  /** Leaving does not end it: who has no accounts to confirm has shared the agent already. */
  const reading = useRef(new AbortController())

  const close = () => {
    reading.current.abort()
    setState(undefined)
  }

  async function open(): Promise<void> {
    const { sharing_version: version } = agent
    if (version === undefined) return
    reading.current.abort()
    const { signal } = (reading.current = new AbortController())
    setState({ version, review: 'loading' })
    let review: SharingReview
    try {
      review = await api.agents.shareReview({ ...call, signal })
    } catch {
      if (!signal.aborted) setState({ version, review: 'failed' })
      return
    }
    if (signal.aborted) return
    if (review.accounts.length > 0) return setState({ version, review })
    setState(undefined)
    await share('organization')
  }

  // Somebody else may have shared the agent meanwhile.
  const current = state?.version === agent.sharing_version ? state?.review : undefined
  return {
    review: current === undefined || current === 'failed' ? null : current,
    failed: current === 'failed',
    open,
    close,
  }
}
