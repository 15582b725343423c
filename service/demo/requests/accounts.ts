import type { DemoRequest } from './request.ts'

const provider = (toolkit: string, name: string) => ({ toolkit, name, organization: 'Tern Ferries' })

export const accounts = {
  connect: {
    kind: 'connection_connect',
    summary: 'Connect Google Sheets',
    capabilities: { can_respond: false, can_cancel: true, can_connect: true },
    payload: {
      title: 'Connect Google Sheets',
      description: 'First Week keeps the crew list in a sheet.',
      provider: provider('googlesheets', 'Google Sheets'),
      setup: { phase: 'not_started' },
    },
  },
  retry: {
    kind: 'connection_connect',
    summary: 'Connect Gmail',
    capabilities: { can_respond: false, can_connect: true },
    payload: {
      title: 'Connect Gmail',
      description: 'First Week writes to new colleagues.',
      provider: provider('gmail', 'Gmail'),
      setup: { phase: 'retry_required' },
    },
  },
  enable: {
    kind: 'connection_enable',
    summary: 'Use Notion',
    payload: {
      title: 'Notion',
      description: 'The crew handbook lives there.',
      connection: {
        id: 'agent_connection_notion',
        generation: 2,
        name: 'Tern handbook',
        toolkit: 'notion',
        identity_label: 'crew@tern.example',
      },
    },
  },
  slack: {
    kind: 'slack_connect',
    summary: 'Connect Slack',
    capabilities: { can_respond: false, can_cancel: true, can_connect: true },
    payload: {
      title: 'Connect Slack',
      description: 'First Week posts the crew list in #harbour.',
      slack: {
        connect_url: 'https://app.quillmar.example/api/slack/install',
        organization: 'Tern Ferries',
        workspace_name: 'Tern Ferries',
        account_connected: false,
      },
    },
  },
  post: {
    kind: 'slack_message',
    summary: 'Tell the harbour about the 1:30 PM sailing',
    payload: {
      title: 'Tell the harbour about the 1:30 PM sailing',
      description: 'The 1:30 PM to Gothenburg is off today.\nAll 4 guests move to 4:00 PM. One brings a dog.',
      slack_message: {
        channel: 'C024HARBOUR',
        channel_name: 'harbour',
        thread_ts: '1781600000.000100',
        show_sent_using: true,
      },
    },
  },
} satisfies Record<string, DemoRequest>
