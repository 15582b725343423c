/** The views of an agent's side panel, by the tab that holds them. The keys are stored, so they must not change. */
export const inspectorViewGroups = {
  activity: ['threads', 'automations', 'library', 'usage'],
  computer: ['screen', 'processes'],
  setup: [
    'setup',
    'profile',
    'avatar',
    'instructions',
    'sharing',
    'skills',
    'apps',
    'repositories',
    'secrets',
    'slack',
    'email',
    'runtime',
    'model',
    'relay',
  ],
} as const

export type InspectorViewKey = (typeof inspectorViewGroups)[keyof typeof inspectorViewGroups][number]

export const defaultInspectorView: InspectorViewKey = 'threads'

const viewKeys: ReadonlySet<string> = new Set(Object.values(inspectorViewGroups).flat())

export function parseInspectorView(value: string): InspectorViewKey | null {
  return viewKeys.has(value) ? (value as InspectorViewKey) : null
}
