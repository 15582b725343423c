import { VisuallyHidden } from '#ui/base/kit/text.tsx'
import type { CursorPosition } from '../replay/replay-agent-edit.ts'

/** The agent's own caret, while its changes are shown. */
export function AgentCursor({ name, position }: { name: string; position: CursorPosition | null }) {
  return (
    <>
      <VisuallyHidden role="status">{`${name} is editing`}</VisuallyHidden>
      {position && (
        <span
          aria-hidden
          style={{ left: position.left, top: position.top, height: position.height }}
          className="pointer-events-none absolute z-10 w-0.5 bg-(--doc-agent,var(--color-tone-info))"
        >
          <span className="absolute top-full left-0 rounded-sm rounded-ss-none bg-(--doc-agent,var(--color-tone-info)) px-1.5 text-ui-xs leading-4.5 font-medium whitespace-nowrap text-white">
            {name}
          </span>
        </span>
      )}
    </>
  )
}
