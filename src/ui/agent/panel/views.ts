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

const groups = Object.entries(inspectorViewGroups) as readonly [InspectorGroup, readonly InspectorViewKey[]][]

export const inspectorGroupOf = (view: InspectorViewKey): InspectorGroup =>
  groups.find(([, views]) => views.includes(view))?.[0] ?? 'activity'

export interface PanelTabsState {
  /** With at least one view that exists. */
  readonly groups: readonly InspectorGroup[]
  readonly group: InspectorGroup
  /** Null: there is nothing to show. */
  readonly view: InspectorViewKey | null
  /** The views to choose from in this group; none where there is no choice. */
  readonly chips: readonly InspectorViewKey[]
}

/** What the panel shows when `view` is asked for and only some views exist. */
export function panelTabsState(
  view: InspectorViewKey,
  exists: (view: InspectorViewKey) => boolean,
  isHidden: (view: InspectorViewKey) => boolean = () => false,
): PanelTabsState {
  const existing = groups
    .map(([group, views]) => [group, views.filter(exists)] as const)
    .filter(([, views]) => views.length > 0)
  const wanted = inspectorGroupOf(view)
  const [group, views] = existing.find(([each]) => each === wanted) ?? existing[0] ?? [wanted, []]
  const shown = views.includes(view) ? view : (views.find((each) => !isHidden(each)) ?? null)
  const chips = group === 'setup' ? [] : views.filter((each) => each === shown || !isHidden(each))
  return { groups: existing.map(([each]) => each), group, view: shown, chips: chips.length > 1 ? chips : [] }
}

/** The view that was last open in each group. */
export type RememberedViews = { readonly [Group in InspectorGroup]?: InspectorViewKey }

/** Setup opens on its list, another group on the view that was last open in it. */
export function viewOfGroup(group: InspectorGroup, remembered: RememberedViews): InspectorViewKey {
  return group === 'setup' ? 'setup' : (remembered[group] ?? inspectorViewGroups[group][0])
}
