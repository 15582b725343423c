import { z } from 'zod'
import {
  type Api,
  done,
  idempotencyKey,
  json,
  optionalText,
  organizationPath,
  orletPath,
  readBody,
  readQuery,
  Refusal,
  text,
} from './http.ts'
import { agentOf, conversationOf, inputKey, membershipId, organizationOf, type Service, userOf } from './service.ts'
import { createConversation, mainConversationId, newId } from './workspace.ts'

const studio = {
  device_id: 'device_registration_ada_studio',
  name: 'ada-studio.local',
  can_browse_folders: true,
  owned: true,
  selected_folders: ['/home/ada/work/ticket-printer', '/home/ada/work/seat-map'],
  projects: [
    { project_id: 'project_1', path: '/home/ada/work/price-cache' },
    { project_id: 'project_2', path: '/home/ada/notes' },
  ],
}

/** Folders of the studio computer, by the folder that holds them. */
const folders: Readonly<Record<string, readonly string[]>> = {
  '~': ['.config', 'music', 'notes', 'work'],
  '~/work': ['price-cache', 'seat-map', 'ticket-printer', 'timetable'],
  '/': ['etc', 'home', 'usr'],
}

/** Where new threads can run, and how they begin. */
export function addComputeRoutes(api: Api, service: Service): void {
  const projects = [...studio.projects]
  const created = new Map<string, object>()

  api.get(`${orletPath}/compute`, (c) => {
    readQuery(c, { cursor: optionalText })
    const agent = agentOf(service, c)
    return json({
      choices: {
        can_create: agent.status === 'active',
        requester_membership_id: membershipId(userOf(service, c), organizationOf(service, c)),
        sandbox_harnesses: ['claude', 'codex', 'pi'],
        sandbox_repositories: [
          { id: 'repo_booking', name: 'tern/booking', ready: true, harnesses: ['claude', 'codex'] },
          { id: 'repo_printers', name: 'tern/printers', ready: false, harnesses: ['claude'] },
        ],
        empty_folder_harnesses: ['claude', 'pi'],
        devices: [{ ...studio, projects }],
        next_cursor: null,
      },
    })
  })

  api.post(`${orletPath}/threads`, async (c) => {
    const agent = agentOf(service, c)
    const key = inputKey(agent, idempotencyKey(c))
    const body = await readBody(c, {
      message: text.trim().min(1),
      parent_conversation_id: optionalText,
      inherit_context: z.boolean().optional(),
      requester_membership_id: optionalText,
      execution: z.record(text, text).optional(),
    })
    const earlier = created.get(key)
    if (earlier) return json(earlier)
    const user = userOf(service, c)
    const parent = conversationOf(agent, body.parent_conversation_id ?? mainConversationId)
    const conversation = createConversation(newId('thread'), body.message.split('\n')[0]!.slice(0, 60), parent.id)
    const { repository_id: repository, device_id: device, ...execution } = body.execution ?? {}
    conversation.details = {
      kind: 'thread',
      ...(body.execution && {
        execution: {
          ...execution,
          ...(repository && { repository_name: repository.replace('repo_', 'tern/') }),
          ...(device && { device_id: device, device_name: studio.name }),
        },
      }),
    }
    agent.conversations.set(conversation.id, conversation)
    const run = service.runs.accept(agent, conversation, {
      id: newId('msg'),
      role: 'user',
      text: body.message,
      created_at: new Date().toISOString(),
      sender: { id: user.id, name: user.name, avatar_url: user.picture_url },
    })
    const firstKey = newId('input')
    service.accepted.set(inputKey(agent, firstKey), { fingerprint: '', conversation, run, command: null })
    const answer = {
      thread: { id: conversation.id, title: conversation.title },
      first_input: { delivery_status: service.runs.isHeld(conversation, run) ? 'waiting' : 'delivered' },
      first_input_key: firstKey,
      first_input_requester_membership_id: membershipId(user, organizationOf(service, c)),
    }
    created.set(key, answer)
    return json(answer)
  })

  const devicePath = `${organizationPath}/devices/:device`
  const listings = new Map<string, { path: string; reads: number }>()

  api.post(`${devicePath}/folder_listings`, async (c) => {
    const { path } = await readBody(c, { key: text, path: text })
    userOf(service, c)
    const id = newId('folder_listing')
    listings.set(id, { path, reads: 0 })
    return json({ listing: { id, state: 'queued' } })
  })

  api.get(`${devicePath}/folder_listings/:listing`, (c) => {
    userOf(service, c)
    const id = c.req.param('listing')
    const listing = listings.get(id)
    if (!listing) throw new Refusal(404, 'The list does not exist.')
    if (++listing.reads < 2) return json({ listing: { id, state: 'claimed' } })
    const found = folders[listing.path.replace(/^\/home\/ada/, '~')]
    return json({
      listing: found
        ? { id, state: 'completed', path: listing.path, folders: found }
        : { id, state: 'failed', code: 'not_found', error: 'This folder does not exist.' },
    })
  })

  api.delete(`${devicePath}/projects/:project`, (c) => {
    userOf(service, c)
    const index = projects.findIndex(({ project_id: id }) => id === c.req.param('project'))
    if (index < 0) throw new Refusal(404, 'The project does not exist.')
    projects.splice(index, 1)
    return done()
  })
}
