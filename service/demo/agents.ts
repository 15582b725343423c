import type { Agent } from '../workspace.ts'
import { type AgentSketch, createAgent, type Line, type Pictures, writeConversation } from './build.ts'
import { cardLibrary } from './cards/library.ts'
import { cardLines } from './cards/lines.ts'
import { juniperLines, juniperThreads } from './juniper-lines.ts'
import { requestLines } from './requests/index.ts'
import { teamLines } from './team-lines.ts'

type Sketch = AgentSketch & {
  readonly lines?: readonly Line[]
  readonly endedMinutesAgo?: number
  readonly isRunning?: boolean
}

const sketches = (): Sketch[] => [
  {
    name: 'Juniper',
    role: 'Watches releases and finds what makes them slow',
    preview: 'The fix is ready to merge',
    avatar: { shape: 'cat', palette: 'lagoon', topping: 'none' },
    lines: juniperLines(),
    endedMinutesAgo: 8,
    pullRequests: [
      {
        id: 'pull_412',
        title: 'Ask for one sailing at a time',
        url: 'https://github.com/tern/booking/pull/412',
        status: 'draft',
      },
      {
        id: 'pull_409',
        title: 'Show fares before seat maps',
        url: 'https://github.com/tern/booking/pull/409',
        status: 'open',
      },
    ],
    workRepositories: [{ repository_id: 'repo_booking' }],
    connections: new Map([['agent_connection_github', { enabled: true, generation: 1 }]]),
  },
  {
    name: 'Ledger',
    role: 'Closes the books, asks before it guesses',
    preview: 'Which rate applies to the May refunds?',
    avatar: { shape: 'squircle', palette: 'pistachio', topping: 'none' },
    attention: 'question',
    unread: true,
    lines: teamLines.ledger,
    endedMinutesAgo: 12,
  },
  {
    name: 'Front Desk',
    role: 'Answers guests, day and night',
    preview: '41 guests answered, 2 need a person',
    avatar: { shape: 'ball', palette: 'tangerine', topping: 'none' },
    unread: true,
    lines: teamLines.frontDesk,
    endedMinutesAgo: 64,
  },
  {
    name: 'Second Mate',
    role: 'Asks before it does what others will notice',
    preview: 'Some things wait for you',
    avatar: { shape: 'gem', palette: 'buttercup', topping: 'none' },
    attention: 'approval',
    lines: requestLines(),
    endedMinutesAgo: 30,
  },
  {
    name: 'Kestrel',
    role: 'Works in systems that have no API',
    preview: 'Booking crew cabins',
    avatar: { shape: 'star', palette: 'periwinkle', topping: 'none' },
    lines: teamLines.kestrel,
    endedMinutesAgo: 1,
    isRunning: true,
  },
  {
    name: 'Pricing Watch',
    role: 'Compares our fares with the sea around us',
    preview: 'Baltic fares are down 4% since Monday',
    avatar: { shape: 'gem', palette: 'rosewater', topping: 'none' },
    lines: teamLines.pricingWatch,
    endedMinutesAgo: 180,
  },
  {
    name: 'Lighthouse',
    role: 'Shows the numbers behind a question',
    preview: 'Phones sell a quarter less since Tuesday',
    avatar: { shape: 'mushroom', palette: 'buttercup', topping: 'none' },
    lines: cardLines(),
    endedMinutesAgo: 240,
    library: cardLibrary(),
  },
  {
    name: 'Papertrail',
    role: 'Files contracts and remembers when they end',
    preview: 'The lease for pier 4 is signed',
    avatar: { shape: 'ghost', palette: 'periwinkle', topping: 'sprout' },
    canManage: false,
    lines: teamLines.papertrail,
    endedMinutesAgo: 420,
  },
  {
    name: 'Moss',
    role: 'Writes with you',
    preview: 'Outline for the crew handbook',
    avatar: { shape: 'bunny', palette: 'pistachio', topping: 'none' },
    visibility: 'private',
    lines: teamLines.moss,
    endedMinutesAgo: 900,
  },
  {
    name: 'First Week',
    role: 'Helps new colleagues through their first week',
    preview: '',
    avatar: { shape: 'flower', palette: 'buttercup', topping: 'none' },
    gateway: 'starting',
  },
  {
    name: 'Harbour Notes',
    role: 'Reads the harbour’s notices',
    preview: 'Pier 2 is closed from 13:00 to 15:00',
    avatar: { shape: 'blob', palette: 'lagoon', topping: 'antenna' },
    gateway: 'draining',
    lines: teamLines.harbour,
    endedMinutesAgo: 300,
  },
  {
    name: 'Night Shift',
    role: 'Checks the ships’ systems while everybody sleeps',
    preview: 'Setup failed',
    avatar: { shape: 'mushroom', palette: 'tangerine', topping: 'none' },
    gateway: 'failed',
    setupError: 'The harbour system refused the saved password.',
    attention: 'setup_failed',
    unread: true,
  },
  {
    name: 'Atlas',
    role: 'Dreams up new routes',
    preview: 'Route map for next season',
    avatar: { shape: 'cloud', palette: 'lagoon', topping: 'none' },
    status: 'paused',
    lines: teamLines.atlas,
    endedMinutesAgo: 9000,
  },
  {
    name: 'נועה מהקבלה',
    id: 'agent_noa',
    slug: 'noa',
    role: 'Answers guests in Hebrew',
    preview: 'ההפלגה יוצאת ב־08:30',
    avatar: { shape: 'heart', palette: 'rosewater', topping: 'none' },
    lines: teamLines.noa,
    endedMinutesAgo: 1500,
  },
  {
    name: 'Interdepartmental Timetable Reconciliation and Passenger Notification Coordinator',
    id: 'agent_timetable',
    slug: 'timetable',
    role: 'Has a long name and a short temper',
    preview: 'Sends one notification where there used to be seven, and apologises for the other six',
    avatar: { shape: 'blob', palette: 'buttercup', topping: 'crown' },
    lines: teamLines.longName,
    endedMinutesAgo: 2000,
  },
]

export function createDemoAgents(pictures: Pictures): Agent[] {
  return sketches().map(({ lines, endedMinutesAgo = 0, isRunning = false, ...sketch }) => {
    const id = sketch.id ?? `agent_${sketch.name.toLowerCase().replaceAll(' ', '_')}`
    const main = lines && writeConversation(id, 'main', sketch.name, lines, { endedMinutesAgo, pictures, isRunning })
    const threads = id === 'agent_juniper' ? juniperThreads() : []
    const conversations = new Map(main && [[main.id, main]])
    for (const [index, thread] of threads.entries()) {
      const { endedMinutesAgo: minutes = 3 + index * 4, isRunning: runs, group, details } = thread
      const options = { endedMinutesAgo: minutes, pictures, parentId: 'main', isRunning: runs }
      const conversation = writeConversation(id, thread.id, thread.title, thread.lines, options)
      if (group) conversation.group = group
      if (details) conversation.details = details
      conversations.set(thread.id, conversation)
    }
    return createAgent({ ...sketch, id, conversations })
  })
}
