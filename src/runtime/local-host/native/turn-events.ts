import type { ReportedTool, TurnReport } from '../turns/agent-runtime.ts'

/** What a program has said or done in a turn. */
export type TurnEvent =
  | { readonly kind: 'text'; readonly text: string; readonly replace?: true }
  | { readonly kind: 'tool'; readonly tool: ReportedTool }

export function reportEvent(report: TurnReport, event: TurnEvent): void {
  if (event.kind === 'text') report.text(event.text, event)
  else report.tool(event.tool)
}

const gap = '\n\n'

/** Makes one reply of the messages of a turn, which come in pieces and then once more as a whole. */
export function createReplyText() {
  /** Of all messages that are complete. */
  let finished = ''
  let current = { id: '', text: '' }

  const append = (message: string) => (finished ? finished + gap + message : message)

  return {
    takePiece(id: string, piece: string): TurnEvent | null {
      if (!piece) return null
      const isFirst = current.text === ''
      // After a broken connection the same message comes again under another name.
      const isRepeated = !isFirst && current.id !== id
      current = { id, text: isRepeated ? piece : current.text + piece }
      if (isRepeated) return { kind: 'text', text: append(piece), replace: true }
      return { kind: 'text', text: isFirst && finished ? gap + piece : piece }
    },
    endMessage(message: string): TurnEvent | null {
      const isKnown = message === current.text
      current = { id: '', text: '' }
      if (message) finished = append(message)
      return isKnown ? null : { kind: 'text', text: finished, replace: true }
    },
  }
}
