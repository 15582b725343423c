import type { ReactNode } from 'react'
import { CardIcon } from './icon.tsx'
import { type CardStatus, CardStatusGlyph } from './status-glyph.tsx'
import type { ChipTone, PillTone } from './tones.ts'
import './marks.css'

export function CardPill({ tone, children }: { tone: PillTone; children: ReactNode }) {
  return <span className={`card-pill card-pill-${tone}`}>{children}</span>
}

const pillGlyphs = { ok: 'ok', fail: 'fail', warn: 'warn', run: 'run', neutral: 'wait' } as const satisfies Record<
  string,
  CardStatus
>
export type StatusPillTone = keyof typeof pillGlyphs

/** How the whole card stands, in its header. */
export function CardStatusPill({ tone = 'neutral', children }: { tone?: StatusPillTone; children: ReactNode }) {
  return (
    <span className="card-status-pill">
      <CardStatusGlyph status={pillGlyphs[tone]} size={12} />
      {children}
    </span>
  )
}

export type Direction = 'up' | 'down' | 'flat'
const directionTones = { up: 'good', down: 'bad', flat: 'quiet' } as const

export function CardDelta({
  dir,
  tone = directionTones[dir],
  children,
}: {
  dir: Direction
  tone?: 'good' | 'bad' | 'quiet' | undefined
  children: ReactNode
}) {
  return (
    <span className={`card-delta card-${tone}`}>
      {dir !== 'flat' && <CardIcon name={dir} size={12} />}
      {children}
    </span>
  )
}

/** The first letters of the first two words of a name, also of one such as ada.lovelace. */
export function initialsOf(name: string): string {
  return name
    .split(/[\s._-]+/)
    .filter(Boolean)
    .slice(0, 2)
    .map((piece) => String.fromCodePoint(piece.codePointAt(0)!).toUpperCase())
    .join('')
}

export function CardInitials({ name }: { name: string }) {
  return (
    <span aria-hidden="true" className="card-initials">
      {initialsOf(name)}
    </span>
  )
}

/** Marks what the agent concluded, as against what the tool said. */
export function CardInferenceChip({ tone = 'neutral', children }: { tone?: ChipTone; children: ReactNode }) {
  return (
    <span className={`card-chip card-chip-${tone}`}>
      <CardIcon name="orlet" size={11} />
      <span className="sr-only">orlet’s inference: </span>
      {children}
    </span>
  )
}

export function CardKey({ children }: { children: ReactNode }) {
  return <kbd className="card-key">{children}</kbd>
}
