import { expect, test } from 'vitest'
import theme from '../styles/theme.css?raw'
import { mergeClassNames } from './merge-class-names.ts'

/** For each scale: the class of a member, and another class that sets the same property. */
const scales: Record<string, { toClass: (name: string) => string; rival: string }> = {
  text: { toClass: (name) => `text-${name}`, rival: 'text-[1px]' },
  leading: { toClass: (name) => `leading-${name}`, rival: 'leading-6' },
  tracking: { toClass: (name) => `tracking-${name}`, rival: 'tracking-wide' },
  radius: { toClass: (name) => `rounded-${name}`, rival: 'rounded-none' },
  shadow: { toClass: (name) => `shadow-${name}`, rival: 'shadow-none' },
  spacing: { toClass: (name) => `h-${name}`, rival: 'h-1' },
  container: { toClass: (name) => `max-w-${name}`, rival: 'max-w-full' },
  ease: { toClass: (name) => `ease-${name}`, rival: 'ease-linear' },
  animate: { toClass: (name) => `animate-${name}`, rival: 'animate-none' },
  'transition-duration': { toClass: (name) => `duration-${name}`, rival: 'duration-100' },
}

test.each(Object.entries(scales))('every %s of the theme displaces its rival, and nothing else', (scale, entry) => {
  const names = [...theme.matchAll(new RegExp(`^  --${scale}-([a-z-]+):`, 'gm'))].map((match) => match[1] as string)
  const members = names.filter((name) => !name.includes('--'))
  expect(members).not.toEqual([])
  for (const name of members) {
    const member = entry.toClass(name)
    expect(mergeClassNames(entry.rival, member)).toBe(member)
    expect(mergeClassNames(member, entry.rival)).toBe(entry.rival)
    expect(mergeClassNames('text-fg bg-canvas border-line', member)).toBe(`text-fg bg-canvas border-line ${member}`)
  }
})

test('a fill keeps its grain, and a caller can drop it', () => {
  expect(mergeClassNames('bg-grain bg-surface', 'bg-canvas')).toBe('bg-grain bg-canvas')
  expect(mergeClassNames('p-2', false, undefined, ['p-3', null])).toBe('p-3')
})
