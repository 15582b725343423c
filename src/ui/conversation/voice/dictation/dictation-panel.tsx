import type { DictationSnapshot } from './dictation-store.ts'

interface DictationPanelProps extends Pick<DictationSnapshot, 'seconds' | 'levels'> {
  text: string
}

/** Lies over the text field, which rests meanwhile. */
export function DictationPanel({ text, seconds, levels }: DictationPanelProps) {
  return (
    <div className="absolute inset-x-0 bottom-10 flex h-9 items-center gap-2 rounded-t-xl bg-composer px-3.5">
      <span role="status" className="font-medium">
        {text}
      </span>
      <span className="text-fg-muted tabular-nums">
        {Math.floor(seconds / 60)}:{String(seconds % 60).padStart(2, '0')}
      </span>
      <span aria-hidden className="flex h-8 flex-1 items-center justify-end gap-0.5 overflow-hidden">
        {levels.map((level, index) => (
          <i key={index} className="w-0.5 shrink-0 rounded-full bg-fg-muted" style={{ height: `${level * 100}%` }} />
        ))}
      </span>
    </div>
  )
}
