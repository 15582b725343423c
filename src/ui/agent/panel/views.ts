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

export type InspectorGroup = keyof typeof inspectorViewGroups

export const inspectorGroupLabels: Readonly<Record<InspectorGroup, string>> = {
  activity: 'Activity',
  computer: 'Computer',
  setup: 'Setup',
}

/** On the chips below the tabs. Setup has a list of its views instead. */
export const inspectorViewLabels: { readonly [View in InspectorViewKey]?: string } = {
  threads: 'Threads',
  automations: 'Automations',
  library: 'Library',
  usage: 'Usage',
  screen: 'Screen',
  processes: 'Processes',
}

/** They scroll by themselves. */
export const fullHeightInspectorViews: ReadonlySet<InspectorViewKey> = new Set(['screen', 'processes', 'threads'])

export const inspectorGroups = Object.keys(inspectorViewGroups) as readonly InspectorGroup[]

export const inspectorGroupOf = (view: InspectorViewKey): InspectorGroup =>
  inspectorGroups.find((group) => (inspectorViewGroups[group] as readonly string[]).includes(view)) ?? 'activity'

/** The view that was last open in each group. */
export type RememberedViews = { readonly [Group in InspectorGroup]?: InspectorViewKey }

/** Setup opens on its list, another group on the view that was last open in it. */
export function viewOfGroup(group: InspectorGroup, remembered: RememberedViews): InspectorViewKey {
  return group === 'setup' ? 'setup' : (remembered[group] ?? inspectorViewGroups[group][0])
}
