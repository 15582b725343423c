import type { DemoRequest } from './request.ts'

const release = {
  title: 'When should the fix go out?',
  description: '',
  source: {
    tool: 'GitHub',
    path: 'tern/booking, release 24.7',
    url: 'https://github.com/tern/booking/releases/24.7',
  },
  choice: {
    multiple: false,
    submit_label: 'Ship 24.7',
    options: [
      {
        value: 'tonight',
        label: 'Tonight at 11 PM',
        description: 'Nobody is checking out then. Costs about 60 more bookings.',
        recommended: true,
      },
      { value: 'now', label: 'Now', description: 'Phones are fast in 10 minutes, but 41 guests start over.' },
      {
        value: 'friday',
        label: 'With Friday’s release',
        description: 'No extra release. Costs about 190 more bookings.',
      },
    ],
  },
}

const bus = {
  title: 'Hold the 7:00 AM sailing for the bus?',
  description: '',
  choice: {
    multiple: false,
    submit_label: 'Tell the bridge',
    options: [
      { value: 'hold', label: 'Hold it' },
      { value: 'sail', label: 'Sail on time' },
    ],
  },
}

export const questions = {
  choice: { kind: 'choice', summary: 'When should the fix go out?', payload: release },
  fees: {
    kind: 'choice',
    summary: 'Where do the harbour fees go?',
    payload: {
      title: 'Where do the harbour fees go?',
      description: '',
      choice: {
        multiple: false,
        submit_label: 'Book the fees',
        options: [
          { value: 'travel', label: 'Travel', description: 'As in April' },
          { value: 'fixed', label: 'Fixed costs', description: 'As the auditor asked' },
          { value: 'open', label: 'Leave open', description: 'Close May later' },
        ],
      },
    },
  },
  crew: {
    kind: 'choice',
    summary: 'Which crew takes the night sailing?',
    payload: {
      title: 'Which crew takes the night sailing?',
      description: 'All of them have had eight hours off.',
      choice: {
        multiple: false,
        submit_label: 'Set the crew',
        options: ['Anna Lind', 'Björn Dahl', 'Cem Aydin', 'Dora Nagy', 'Emil Krogh', 'Frida Moe'].map(
          (label, index) => ({
            value: `crew_${index + 1}`,
            label: `${label}’s crew`,
            ...(index === 2 && { recommended: true }),
          }),
        ),
      },
    },
  },
  extras: {
    kind: 'choice',
    summary: 'What should the summer letter mention?',
    payload: {
      title: 'What should the summer letter mention?',
      description: '',
      choice: {
        multiple: true,
        submit_label: 'Write the letter',
        options: [
          { value: 'night', label: 'The night sailing' },
          { value: 'dogs', label: 'Dogs in cabins', description: 'New since May' },
          { value: 'bikes', label: 'Free bikes' },
          { value: 'breakfast', label: 'The breakfast' },
        ],
      },
    },
  },
  chosen: {
    kind: 'choice',
    summary: release.title,
    payload: release,
    answer: { confirmed: true, choices: ['tonight'] },
  },
  expired: { kind: 'choice', summary: bus.title, payload: bus, status: 'expired' },
  confirmation: {
    kind: 'confirmation',
    summary: 'Close May without the 8 open refunds?',
    payload: {
      title: 'Close May without the 8 open refunds?',
      description: 'They move to June. The auditor has seen the list.',
    },
    capabilities: { can_cancel: true },
  },
  broken: {
    kind: 'confirmation',
    summary: 'Turn the ship around?',
    payload: { title: '', description: 'A record that no application can show.' },
  },
} satisfies Record<string, DemoRequest>
