import type { AppConnection } from '#ui/state/api/records.ts'

export interface ConnectionGroup {
  readonly title: string
  readonly connections: readonly AppConnection[]
}

const isOneOf = (value: string | undefined, ...values: string[]) => value !== undefined && values.includes(value)

/** What needs the person first, then what the agent uses, then what it could use. */
export function groupConnections(connections: readonly AppConnection[]): ConnectionGroup[] {
  const active = connections.filter(({ status }) => status === 'active')
  return [
    {
      title: 'Needs attention',
      connections: [
        ...connections.filter(({ status }) => isOneOf(status, 'pending', 'error')),
        ...connections.filter(({ status }) => isOneOf(status, 'expired', 'revoked')),
      ],
    },
    { title: 'Enabled', connections: active.filter(({ access }) => isOneOf(access, 'on', 'automatic')) },
    {
      title: 'Installed',
      connections: active.filter(({ access }) => isOneOf(access, 'off', 'paused', 'not_allowed')),
    },
  ].filter((group) => group.connections.length > 0)
}
