export interface RelayField {
  readonly key: string
  readonly label: string
  readonly limit: number
  readonly isRequired?: boolean
  readonly hasLines?: boolean
}

export interface RelayForm {
  readonly title: string
  readonly submit: string
  readonly description: string
  readonly fields: readonly RelayField[]
}

const participant: RelayField = { key: 'agent', label: 'Participant name', limit: 64, isRequired: true }

/** What a person can do with participants, channels and groups, by the name of the command. */
export const relayActionForms: Readonly<Record<string, RelayForm>> = {
  'agent.rename': {
    title: 'Rename participant',
    submit: 'Save name',
    description: 'Earlier addresses keep forwarding. The native thread and its permissions are retained.',
    fields: [{ key: 'name', label: 'Participant name', limit: 48, isRequired: true }],
  },
  'channel.create': {
    title: 'Create channel',
    submit: 'Create channel',
    description: 'Start a shared conversation with your agents.',
    fields: [
      { key: 'name', label: 'Name', limit: 64, isRequired: true },
      { key: 'topic', label: 'Topic', limit: 1000 },
    ],
  },
  'channel.join': {
    title: 'Join channel',
    submit: 'Join channel',
    description: 'Join as yourself to send and receive messages.',
    fields: [],
  },
  'channel.leave': {
    title: 'Leave channel',
    submit: 'Leave channel',
    description: 'Other participants keep the channel and its history. You can join again later.',
    fields: [],
  },
  'channel.invite': {
    title: 'Invite participant',
    submit: 'Invite participant',
    description: 'Add a registered participant to this channel.',
    fields: [participant],
  },
  'channel.set_topic': {
    title: 'Change topic',
    submit: 'Save topic',
    description: 'Update the topic for everyone in this channel.',
    fields: [{ key: 'topic', label: 'Topic', limit: 1000 }],
  },
  'channel.archive': {
    title: 'Archive channel',
    submit: 'Archive channel',
    description: 'New messages will stop. Existing history is retained.',
    fields: [],
  },
  'message.dm.send_group': {
    title: 'New group conversation',
    submit: 'Start group',
    description: 'Enter participant names separated by commas. Your first message starts the conversation.',
    fields: [
      { key: 'name', label: 'Name', limit: 64 },
      { key: 'participants', label: 'Participant names', limit: 4096, isRequired: true },
      { key: 'text', label: 'First message', limit: 65_536, isRequired: true, hasLines: true },
    ],
  },
  'quillmar.dm.add_participant': {
    title: 'Add group participant',
    submit: 'Add participant',
    description: 'Add a registered participant to this group.',
    fields: [participant],
  },
  'quillmar.dm.leave': {
    title: 'Leave group',
    submit: 'Leave group',
    description: 'Other participants keep their conversation and history.',
    fields: [],
  },
}

export const relayFormOf = (name: string): RelayForm | undefined =>
  Object.hasOwn(relayActionForms, name) ? relayActionForms[name] : undefined
