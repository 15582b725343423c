import type { IconSource } from '#ui/base/kit/icon-slot.tsx'
import {
  AiBrain,
  Computer,
  GitBranch,
  Happy,
  MagicWand,
  Mail,
  NoteEdit,
  PlugSocket,
  Robot,
  Slack,
  SquareLock,
  Terminal,
  UserGroup,
} from '#ui/base/kit/icons/registry.ts'
import type { InspectorViewKey, inspectorViewGroups } from './views.ts'

export type SetupView = Exclude<(typeof inspectorViewGroups)['setup'][number], 'setup'>

export const setupSections: readonly { readonly title: string; readonly views: readonly SetupView[] }[] = [
  { title: 'Profile', views: ['profile', 'avatar', 'instructions', 'sharing'] },
  { title: 'What it can do', views: ['skills', 'apps', 'repositories', 'secrets'] },
  { title: 'Where you reach it', views: ['slack', 'email'] },
  { title: 'How it runs', views: ['runtime', 'model'] },
  { title: 'Advanced', views: ['relay'] },
]

export const setupViews: Readonly<Record<SetupView, { readonly title: string; readonly icon: IconSource }>> = {
  profile: { title: 'Name and avatar', icon: Robot },
  avatar: { title: 'Avatar', icon: Happy },
  instructions: { title: 'Instructions', icon: NoteEdit },
  sharing: { title: 'Who can use it', icon: UserGroup },
  skills: { title: 'Skills', icon: MagicWand },
  apps: { title: 'Integrations', icon: PlugSocket },
  repositories: { title: 'Repositories', icon: GitBranch },
  secrets: { title: 'Secrets', icon: SquareLock },
  slack: { title: 'Slack', icon: Slack },
  email: { title: 'Email', icon: Mail },
  runtime: { title: 'Computer', icon: Computer },
  model: { title: 'Model', icon: AiBrain },
  relay: { title: 'Control', icon: Terminal },
}

export const isSetupView = (view: InspectorViewKey): view is SetupView => view in setupViews
