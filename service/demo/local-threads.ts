import type { LocalMessage, LocalThread } from '../personal-computer.ts'

const minutesAgo = (minutes: number) => new Date(Date.now() - minutes * 60_000).toISOString()

const talk = (id: string, ...texts: readonly string[]): LocalMessage[] =>
  texts.map((text, index) => ({
    id: `${id}_item_${index + 1}`,
    role: index % 2 === 0 ? 'user' : 'assistant',
    text,
    turn_id: `${id}_turn_${Math.floor(index / 2) + 1}`,
  }))

const sketch = (
  id: string,
  title: string,
  provider: LocalThread['provider'],
  status: LocalThread['status'],
  minutes: number,
  more: Partial<LocalThread> = {},
): LocalThread => ({
  id: `local_${id}`,
  agentId: 'agent_juniper',
  provider,
  deviceId: 'device_registration_ada_studio',
  deviceName: 'ada-studio',
  title,
  status,
  section: status === 'done' || status === 'offline' ? status : 'current',
  lastActivityAt: minutesAgo(minutes),
  archived: false,
  canEnd: true,
  activeTurn: null,
  messages: talk(id, `${title}, please.`, 'That is done.'),
  ...more,
})

const longTalk = Array.from({ length: 24 }, (_, index) =>
  index % 2 === 0
    ? `Measure gate ${index / 2 + 1}.`
    : `Gate ${(index + 1) / 2} reads the code ${index % 7} mm from the edge.`,
)

/** What runs on the computers of the person who signs in. */
export const createLocalThreads = (): LocalThread[] => [
  sketch('seat_map', 'Tidy the seat map styles', 'codex', 'running', 2, {
    activeTurn: 'seat_map_turn_1',
    messages: talk(
      'seat_map',
      'Tidy the styles of the seat map.',
      'I removed 14 rules that nothing uses. The rest follows.',
    ),
  }),
  sketch('printer', 'Port the ticket printer', 'claude', 'waiting', 9, {
    relayName: 'ticket-printer',
    taskResults: [
      {
        id: 'task_result_1',
        final: false,
        created_at: minutesAgo(12),
        delivery: { state: 'accepted' },
        data_expired: false,
        data: { printed: 3, cut_mm: 12 },
      },
    ],
    messages: [
      ...talk('printer', ...longTalk),
      ...talk(
        'printer_end',
        'The new printer cuts the ticket too early. Port the old margins.',
        'The old driver feeds `12 mm` before it cuts, the new one `4 mm`. I set it to 12 and printed a test page.',
      ),
      {
        id: 'printer_relay_1',
        role: 'user',
        text: 'The gates in Kiel read the code 9 mm from the edge. 12 mm is fine.',
        turn_id: null,
        relay: { sender_name: 'Juniper', device_name: 'ada-studio' },
      },
    ],
  }),
  sketch('booking', 'Fix the seat map', 'claude', 'running', 3, {
    agentId: 'agent_ledger',
    relayName: 'booking-fix',
    messages: talk('booking', 'The seat map charges for the wrong deck.', 'The decks are swapped since May.'),
  }),
  sketch('fonts', 'Subset the timetable fonts', 'codex', 'done', 190),
  sketch('linter', 'Turn on the stricter linter', 'claude', 'done', 1500),
  sketch('kiosk', 'Start the kiosk without a network', 'codex', 'offline', 4000, {
    deviceId: 'device_registration_ada_laptop',
    deviceName: 'Ada’s laptop',
  }),
  sketch('logo', 'Redraw the logo as a font', 'claude', 'idle', 9000, { archived: true, section: 'done' }),
]
