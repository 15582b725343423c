import { writeOutHidden } from '#shared/written-out.ts'
import type { CommandPart } from './page-scripts/ask-question.ts'

/** A name before its colon, a text, a number or a word, each whole. */
const piece = /("(?:[^"\\]|\\.)*")(\s*:)?|-?\d[\d.eE+-]*|\b(?:true|false|null)\b/g
const hiddenOrEscaped = /\\(?:u[\da-f]{4}|.)/g

/** Sets what an agent sent apart from the frame around it, and what nobody would see from both. Leaves nothing out. */
export function commandParts(command: string): readonly CommandPart[] {
  const parts: CommandPart[] = []
  const add = (text: string, kind: CommandPart['kind']) => {
    const last = parts.at(-1)
    if (text === '') return
    if (last?.kind === kind) parts[parts.length - 1] = { text: last.text + text, kind }
    else parts.push({ text, kind })
  }
  const addWithHidden = (text: string, kind: CommandPart['kind']) => {
    let done = 0
    for (const { 0: found, index } of text.matchAll(hiddenOrEscaped)) {
      // A backslash that stands for itself takes the next one along.
      if (found.length < 6) continue
      add(text.slice(done, index), kind)
      add(found, 'hidden')
      done = index + found.length
    }
    add(text.slice(done), kind)
  }

  const text = writeOutHidden(command)
  let done = 0
  for (const { 0: found, 1: quoted, 2: colon, index } of text.matchAll(piece)) {
    addWithHidden(text.slice(done, index), 'frame')
    if (colon === undefined) addWithHidden(found, 'said')
    else {
      addWithHidden(quoted!, 'frame')
      add(colon, 'frame')
    }
    done = index + found.length
  }
  addWithHidden(text.slice(done), 'frame')
  return parts
}
