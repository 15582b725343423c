/** What an agent can ask of the user, with the limits and members of each kind of request. */
export const interactionKinds = [
  'confirmation',
  'connection_enable',
  'connection_connect',
  'repository_access',
  'agent_archive',
  'agent_create',
  'skill_install',
  'slack_connect',
  'slack_message',
  'ostrel_run',
  'ostrel_deep_scan',
  'ostrel_project_access',
  'choice',
  'records',
  'changes',
  'form',
] as const
export type InteractionKind = (typeof interactionKinds)[number]

const kibibyte = 1024

export interface SizeCap {
  record: number
  payload: number
}

const largeListCap: SizeCap = { record: 32 * kibibyte, payload: 16 * kibibyte }
const usualCap: SizeCap = { record: 16 * kibibyte, payload: 8 * kibibyte }

/** In bytes of compact JSON. */
export const interactionSizeCaps: Readonly<Record<InteractionKind, SizeCap>> = {
  confirmation: usualCap,
  connection_enable: usualCap,
  connection_connect: usualCap,
  repository_access: usualCap,
  agent_archive: usualCap,
  agent_create: { record: 144 * kibibyte, payload: 128 * kibibyte },
  skill_install: { record: 300 * kibibyte, payload: 272 * kibibyte },
  slack_connect: usualCap,
  slack_message: usualCap,
  ostrel_run: usualCap,
  ostrel_deep_scan: usualCap,
  ostrel_project_access: usualCap,
  choice: usualCap,
  records: largeListCap,
  changes: largeListCap,
  form: largeListCap,
}
