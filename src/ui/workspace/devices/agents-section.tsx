import { type RefObject, useRef } from 'react'
import { useAction } from '#ui/base/common/use-action.ts'
import { AgentAvatar } from '#ui/base/avatars/agent-avatar.tsx'
import { deviceAccessTabIds, deviceAccessTabs } from '#ui/base/common/device-presentation.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Plus } from '#ui/base/kit/icons/registry.ts'
import { Menu, MenuCheckboxItem, MenuContent, MenuItem, MenuSeparator, MenuTrigger } from '#ui/base/kit/menu.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { AgentChoice, Device, DeviceGrant } from '#ui/state/api/device-records.ts'
import type { WorkspaceCache } from '#ui/state/cache/types.ts'
import { useHasReadFailed, useRow, useRows } from '#ui/state/cache/use-collection.ts'
import { readRegistry } from './registry.ts'
import { Alert, DeviceListGroup, DeviceListRow, DeviceSection, DeviceSwitch, Note } from './section-parts.tsx'

const reloaded = 'Could not confirm the change. The settings are up to date. Try again.'
const stale = 'Could not confirm the change or reload permissions. Refresh before trying again.'
const notLoaded = 'Could not load permissions. Check your connection and refresh.'

const capabilityNames = (capabilities: readonly string[]) =>
  deviceAccessTabs
    .filter(({ id }) => capabilities.includes(id))
    .map(({ label }) => label)
    .join(', ')

/** Which agents may use a computer, and for what. */
export function AgentsSection({ data, device }: { data: WorkspaceCache; device: Device }) {
  const registry = data.devices()
  const grants = data.deviceGrants(device.id)
  const page = useRow(grants.collection, 'grants')?.value
  const hasFailedToLoad = useHasReadFailed(grants.collection)
  const meId = useRow(data.accounts, 'me')?.value.id
  const { pending, error, run } = useAction()
  const section = useRef<HTMLElement>(null)
  const choices = (page?.agent_choices ?? []).filter(
    ({ grant_to_revise: grant }) => !grant || grant.revoked_at !== null,
  )

  const change = (work: () => Promise<unknown>, reload: () => Promise<unknown> = grants.refresh) =>
    void run(async () => {
      try {
        await work()
      } catch {
        const isReloaded = await reload().then(
          () => true,
          () => false,
        )
        throw new Error(isReloaded ? reloaded : stale)
      }
    }, stale)

  const allow = (allowed: readonly AgentChoice[]) =>
    change(() =>
      grants.save(
        ...allowed.map(({ id, principal_id: principal, grant_to_revise: existing }) => ({
          agent_id: id,
          principal_id: principal,
          capabilities: deviceAccessTabIds,
          existing,
        })),
      ),
    )

  const refresh = () => Promise.all([grants.refresh(), readRegistry(registry)])

  return (
    <DeviceSection
      ref={section}
      title="Agents"
      description="Agents that can use this computer when you send them work."
      action={
        choices.length > 0 && <AllowMenu section={section} choices={choices} disabled={pending} onAllow={allow} />
      }
    >
      {(page || device.scheduled_check_ins !== undefined) && (
        <DeviceListGroup label="For all agents">
          {page && (
            <DeviceSwitch
              label="All agents"
              description="Every agent can use this computer, including ones you add later."
              checked={page.all_agents_access}
              disabled={pending}
              onChange={(isAllowed) => change(() => grants.setAllAgentsAccess(isAllowed))}
            />
          )}
          {device.scheduled_check_ins !== undefined && (
            <DeviceSwitch
              label="Scheduled check-ins"
              description="Let your private agents check if this computer is connected when they run on a schedule."
              checked={device.scheduled_check_ins}
              disabled={pending}
              onChange={(isOn) =>
                change(
                  () => registry.scheduledCheckIns(device.id, isOn),
                  () => readRegistry(registry),
                )
              }
            />
          )}
        </DeviceListGroup>
      )}
      {(error !== null || hasFailedToLoad) && (
        <Alert
          action={
            <Button
              variant="outline"
              size="compact"
              disabled={pending}
              focusableWhenDisabled
              onClick={() => void run(refresh, notLoaded)}
            >
              Refresh
            </Button>
          }
        >
          {error ?? notLoaded}
        </Alert>
      )}
      {page === undefined && !hasFailedToLoad && (
        <p role="status" className="py-2 text-ui-compact text-fg-muted">
          Loading permissions…
        </p>
      )}
      {page === null && <Note className="py-2">You no longer have access to this computer.</Note>}
      {page?.active_grants.length === 0 && <Note className="py-2">No agents can use this computer yet.</Note>}
      {page && page.active_grants.length > 0 && (
        <DeviceListGroup label="Agents with access">
          {page.active_grants.map((grant) => (
            <GrantRow
              key={grant.id}
              section={section}
              data={data}
              grant={grant}
              isOwn={grant.principal_id === meId}
              disabled={pending}
              onChange={(capabilities) =>
                change(() =>
                  grants.save({
                    agent_id: grant.agent_id,
                    principal_id: grant.principal_id,
                    capabilities,
                    existing: grant,
                  }),
                )
              }
              onRemove={() => change(() => grants.revoke(grant))}
            />
          ))}
        </DeviceListGroup>
      )}
    </DeviceSection>
  )
}

/** The button of a menu may be gone by the time that the menu has closed. */
function useReturnFocus(section: RefObject<HTMLElement | null>) {
  const trigger = useRef<HTMLButtonElement>(null)
  return { trigger, finalFocus: () => (trigger.current?.isConnected ? trigger.current : section.current) }
}

interface AllowMenuProps {
  section: RefObject<HTMLElement | null>
  choices: readonly AgentChoice[]
  disabled: boolean
  onAllow: (choices: readonly AgentChoice[]) => void
}

function AllowMenu({ section, choices, disabled, onAllow }: AllowMenuProps) {
  const { trigger, finalFocus } = useReturnFocus(section)
  return (
    <Menu>
      <MenuTrigger
        ref={trigger}
        disabled={disabled}
        render={
          <Button variant="outline" size="compact" trailingIcon={Plus} focusableWhenDisabled>
            Allow agent
          </Button>
        }
      />
      <MenuContent align="end" className="min-w-52" finalFocus={finalFocus}>
        {choices.length > 1 && (
          <>
            <MenuItem onClick={() => onAllow(choices)}>Allow all {choices.length} agents</MenuItem>
            <MenuSeparator />
          </>
        )}
        {choices.map((choice) => (
          <MenuItem key={choice.id} onClick={() => onAllow([choice])}>
            {choice.name}
          </MenuItem>
        ))}
      </MenuContent>
    </Menu>
  )
}

interface GrantRowProps {
  section: RefObject<HTMLElement | null>
  data: WorkspaceCache
  grant: DeviceGrant
  isOwn: boolean
  disabled: boolean
  onChange: (capabilities: readonly string[]) => void
  onRemove: () => void
}

function GrantRow({ section, data, grant, isOwn, disabled, onChange, onRemove }: GrantRowProps) {
  const { agent_id: agentId, agent_name: name, capabilities, can_edit: canEdit, can_revoke: canRevoke } = grant
  const agent = useRows(data.roster).find((row) => row.id === agentId)?.agent
  const { trigger, finalFocus } = useReturnFocus(section)
  const whose = isOwn ? 'Your messages' : `${grant.principal_name ?? 'Team member'}’s messages`
  return (
    <DeviceListRow>
      <AgentAvatar agent={agent ?? { id: agentId }} className="size-7" />
      <div className="min-w-0 flex-1">
        <Text as="p" weight="medium" truncate>
          {name ?? 'Unavailable agent'}
        </Text>
        <Note>{[whose, capabilityNames(capabilities)].filter(Boolean).join(' · ')}</Note>
      </div>
      {(canEdit || canRevoke) && (
        <Menu>
          <MenuTrigger
            ref={trigger}
            disabled={disabled}
            render={
              <Button
                variant="ghost"
                size="compact"
                focusableWhenDisabled
                aria-label={`Edit access for ${name ?? 'this agent'}`}
                aria-description={whose}
              >
                Edit
              </Button>
            }
          />
          <MenuContent align="end" className="min-w-52" finalFocus={finalFocus}>
            {canEdit &&
              deviceAccessTabs.map(({ id, label }) => {
                const isHeld = capabilities.includes(id)
                return (
                  <MenuCheckboxItem
                    key={id}
                    closeOnClick={false}
                    checked={isHeld}
                    disabled={disabled || (isHeld && capabilities.length === 1)}
                    onCheckedChange={(isWanted) =>
                      onChange(isWanted ? [...capabilities, id] : capabilities.filter((other) => other !== id))
                    }
                  >
                    {label}
                  </MenuCheckboxItem>
                )
              })}
            {canEdit && canRevoke && <MenuSeparator />}
            {canRevoke && (
              <MenuItem tone="danger" disabled={disabled} onClick={onRemove}>
                Remove access
              </MenuItem>
            )}
          </MenuContent>
        </Menu>
      )}
    </DeviceListRow>
  )
}
