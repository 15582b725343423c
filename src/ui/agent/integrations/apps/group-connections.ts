import type { AppConnection } from '#ui/state/api/records.ts'

export interface ConnectionGroup {
  readonly title: string
  readonly connections: readonly AppConnection[]
}

const isOneOf = (value: string | undefined, ...values: string[]) => value !== undefined && values.includes(value)

export type HeldAccess = ReadonlyMap<string, AppConnection['access']>

/**
 * What needs the person first, then what the agent uses, then what it could use. Those in `held` stay where they belong
 * with the access that it names.
 */
export function groupConnections(connections: readonly AppConnection[], held: HeldAccess): ConnectionGroup[] {
  const active = connections.filter(({ status }) => status === 'active')
  const accessOf = ({ id, access }: AppConnection) => held.get(id) ?? access
  return [
    {
      title: 'Needs attention',
      connections: [
        ...connections.filter(({ status }) => isOneOf(status, 'pending', 'error')),
        ...connections.filter(({ status }) => isOneOf(status, 'expired', 'revoked')),
      ],
    },
    { title: 'Enabled', connections: active.filter((each) => isOneOf(accessOf(each), 'on', 'automatic')) },
    {
      title: 'Installed',
      connections: active.filter((each) => isOneOf(accessOf(each), 'off', 'paused', 'not_allowed')),
    },
  ].filter((group) => group.connections.length > 0)
}
