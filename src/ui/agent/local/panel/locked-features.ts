import type { LockedViews } from '../../inspector/panel-tabs.tsx'
import type { SetupView } from '../../panel/setup-views.ts'

/** What only cloud agents have, and has a tab or a chip of its own. */
export const lockedViews = {
  relay: 'Send messages and collaborate across computers with a cloud agent.',
  library: 'Open a cloud agent’s shared Library and documents here. Local files stay in your conversations.',
  screen: 'Watch or control a cloud agent’s live screen here.',
  processes: 'Inspect the processes running on a cloud agent’s computer.',
} satisfies LockedViews

/** What only cloud agents have, of the rows in Setup. */
export const lockedSetup: { readonly [View in SetupView]?: string } = {
  avatar: 'Customize the avatar of a cloud agent.',
  sharing: 'Share a cloud agent with your team. Local agents are available on this device.',
  repositories: 'Link work repositories to a cloud agent. Choose a Local project folder in Settings.',
  secrets: 'Manage environment variables for a cloud agent.',
  slack: 'Connect a cloud agent to Slack.',
  email: 'Set up an email address for a cloud agent.',
  runtime: 'Manage a cloud agent’s computer. Choose a Local runtime in Settings.',
}
