/** What a character can look like. The order of each table is part of the seeded choice: never reorder one. */

export const pixelAvatarPalettes = [
  { id: 'tangerine', label: 'Tangerine', colours: ['#6e2618', '#b53617', '#df4a1c', '#fa712f', '#ffad68', '#ffdeb1'] },
  {
    id: 'periwinkle',
    label: 'Periwinkle',
    colours: ['#34315e', '#55459b', '#7863c2', '#9b89e3', '#c5b8f7', '#e8dcff'],
  },
  { id: 'pistachio', label: 'Pistachio', colours: ['#263e27', '#42633a', '#6c8c4d', '#99b765', '#c6d994', '#e5edbd'] },
  { id: 'rosewater', label: 'Rosewater', colours: ['#652e45', '#a23e63', '#d66587', '#ed90ac', '#ffc0ce', '#ffe3e4'] },
  { id: 'lagoon', label: 'Blue lagoon', colours: ['#1c4356', '#286b86', '#399cba', '#73c5d4', '#ade5e6', '#dcf7ed'] },
  { id: 'buttercup', label: 'Buttercup', colours: ['#65421a', '#a37022', '#d7a22f', '#efc855', '#f7e194', '#fff1c5'] },
] as const

export type Palette = (typeof pixelAvatarPalettes)[number]

export const pixelAvatarToppings = [
  { id: 'none', label: 'Nothing' },
  { id: 'sprout', label: 'Sprout' },
  { id: 'crown', label: 'Crown' },
  { id: 'antenna', label: 'Antenna' },
  { id: 'horns', label: 'Horns' },
] as const

export type ToppingId = (typeof pixelAvatarToppings)[number]['id']

export const characterNames = [
  'Pip',
  'Momo',
  'Fig',
  'Peach',
  'Bloop',
  'Sunny',
  'Pebble',
  'Nori',
  'Bramble',
  'Clover',
  'Puck',
  'Bean',
] as const
