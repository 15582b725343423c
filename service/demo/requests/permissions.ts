import type { DemoRequest } from './request.ts'

const repository = {
  repository_id: 'repo_booking',
  name: 'tern/booking',
  permission: 'write',
  write_branches: [],
  exclude_default_branch: true,
}
const { name: _, ...bookingGrant } = repository

const revision = 'a41f09c'.padEnd(40, '0')

const skills = {
  title: 'Skills for the crew list',
  description: 'Three things that every planner does each morning.',
  skill_bundle: {
    source: {
      repository: 'tern/agent-skills',
      revision,
      url: `https://github.com/tern/agent-skills/tree/${revision}`,
    },
    skills: [
      {
        name: 'crew-rota',
        description: 'Writes the rota from the harbour plan',
        content:
          'Read the harbour plan before 6 AM.\nGive nobody two night sailings in a row.\nAsk Ines when a ship is short of a mate.',
        files: [{ path: 'templates/rota.md', content: '| Ship | Captain | Mate |\n| --- | --- | --- |\n' }],
        selected: true,
      },
      {
        name: 'safety-briefing',
        description: 'Prepares the briefing for new crew',
        content: 'Begin with the exits. End with the exits.',
        files: [],
        selected: true,
      },
      {
        name: 'harbour-fees',
        description: 'Sorts the invoices of the harbours',
        content: 'One folder for each harbour, one file for each month.',
        files: [],
        selected: false,
      },
    ],
  },
}

const target = { project_name: 'Tern booking', environment_name: 'Staging' }

export const permissions = {
  repository: {
    kind: 'repository_access',
    summary: 'Juniper wants to push its fix',
    payload: { title: 'Juniper wants to push its fix', description: '', repository, expected_version: 3 },
  },
  create: {
    kind: 'agent_create',
    summary: 'Create Harbour Watch',
    payload: {
      title: 'Harbour Watch',
      description: 'Reads the port notices each morning and tells Front Desk what changes.',
      new_agent: {
        name: 'Harbour Watch',
        slug: 'harbour-watch',
        visibility: 'organization',
        configuration: {
          instructions: 'Read the port notices at 5 AM.\nTell Front Desk what changes, and nothing else.',
          model_policy: { mode: 'platform_default' },
          work_repositories: [bookingGrant],
          connection_grants: ['agent_connection_gmail:1', 'agent_connection_slack:4'],
        },
        connections: [
          { id: 'agent_connection_gmail', generation: 1, name: 'Gmail', toolkit: 'gmail' },
          { id: 'agent_connection_slack', generation: 4, name: 'Slack', toolkit: 'slack' },
        ],
        repositories: [repository],
        apps: [{ id: 'site_fare_board', title: 'Fare board', name: 'fare-board' }],
      },
    },
  },
  archive: {
    kind: 'agent_archive',
    summary: 'Archive Atlas',
    payload: {
      title: 'Archive Atlas',
      description: 'Nobody has written to it since March.',
      agent: { id: 'agent_atlas', name: 'Atlas', slug: 'atlas' },
      expected_version: 1,
    },
  },
  foreign: {
    kind: 'agent_archive',
    summary: 'Archive Night Shift',
    capabilities: { can_respond: false },
    payload: {
      title: 'Archive Night Shift',
      description: '',
      agent: { id: 'agent_night_shift', name: 'Night Shift', slug: 'night-shift' },
      expected_version: 1,
    },
  },
  run: {
    kind: 'ostrel_run',
    summary: 'Buy a ticket on four phones',
    payload: {
      title: 'Buy a ticket on four phones',
      description: '',
      ostrel_target: { ...target, scenario_count: 4, scenario_names: ['Buy a ticket', 'Change the seat'] },
    },
  },
  scan: {
    kind: 'ostrel_deep_scan',
    summary: 'Look for dead ends in the booking',
    payload: {
      title: 'Look for dead ends in the booking',
      description: '',
      ostrel_deep_scan: { ...target, account_name: null },
    },
  },
  project: {
    kind: 'ostrel_project_access',
    summary: 'Read the tests of the booking',
    payload: {
      title: 'Read the tests of the booking',
      description: '',
      ostrel_project: { id: 'project_booking', name: 'Tern booking' },
    },
  },
  skills: { kind: 'skill_install', summary: 'Skills for the crew list', payload: skills },
  offer: {
    kind: 'skill_install',
    summary: 'Shared skills',
    payload: { ...skills, shared_by: { id: 'agent_moss', name: 'Moss', slug: 'moss' } },
  },
} satisfies Record<string, DemoRequest>
