/** One key, as it looks on a keyboard. */
export function Keycap({ children }: { children: string }) {
  return (
    <kbd className="inline-grid h-5 min-w-5 place-items-center rounded-ui-xs border border-b-2 border-line bg-bg px-1 font-sans text-ui-xs font-medium text-fg-muted tabular-nums">
      {children}
    </kbd>
  )
}

export function Keycaps({ keys }: { keys: readonly string[] }) {
  return (
    <span className="inline-flex shrink-0 items-center gap-1">
      {keys.map((key) => (
        <Keycap key={key}>{key}</Keycap>
      ))}
    </span>
  )
}
