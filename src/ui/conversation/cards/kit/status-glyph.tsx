import type { ReactNode } from 'react'

const check = <path d="m3.4 8.6 3 3 6.2-7" />
const ring = <circle cx="8" cy="8" r="6" />

const glyphs = {
  ok: { tone: 'good', figure: check },
  pass: { tone: 'quiet', figure: check },
  selected: { tone: 'info', figure: check },
  fail: {
    tone: 'bad',
    figure: (
      <>
        <circle cx="8" cy="8" r="6.75" fill="currentColor" stroke="none" />
        <path className="card-on-glyph" d="m5.8 5.8 4.4 4.4m0-4.4-4.4 4.4" />
      </>
    ),
  },
  warn: { tone: 'warn', figure: <path d="M8 2.2 14.3 13H1.7ZM8 6.4v3m0 1.9v.1" /> },
  run: {
    tone: 'info',
    figure: (
      <>
        <circle cx="8" cy="8" r="6" opacity="0.25" />
        <path className="card-spin" d="M8 2a6 6 0 0 1 6 6" />
      </>
    ),
  },
  wait: { tone: 'quiet', figure: ring },
  skip: {
    tone: 'quiet',
    figure: (
      <>
        {ring}
        <path d="m4.4 11.6 7.2-7.2" />
      </>
    ),
  },
  done: {
    tone: 'quiet',
    figure: (
      <>
        <circle cx="8" cy="8" r="6.75" fill="currentColor" stroke="none" />
        <path className="card-on-glyph" d="m5 8.3 2.1 2.1 4-4.4" />
      </>
    ),
  },
} satisfies Record<string, { tone: string; figure: ReactNode }>

export type CardStatus = keyof typeof glyphs

/** How something stands. Without a label it is decoration. */
export function CardStatusGlyph({ status, label, size = 14 }: { status: CardStatus; label?: string; size?: number }) {
  const { tone, figure } = glyphs[status]
  return (
    <svg
      {...(label ? { role: 'img', 'aria-label': label } : { 'aria-hidden': true })}
      width={size}
      height={size}
      viewBox="0 0 16 16"
      fill="none"
      stroke="currentColor"
      strokeWidth={1.5}
      strokeLinecap="round"
      strokeLinejoin="round"
      className={`card-icon card-${tone}`}
    >
      {figure}
    </svg>
  )
}
