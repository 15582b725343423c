import { splitBlocks } from '../markup/document-text.ts'
import { type ChangedRange, changedRanges } from '../replay/changed-ranges.ts'

const codeFence = /^\s*```/m

/** The lines of a text, each with the line breaks before it. Code stays together, or its end might get lost. */
function linesOf(markdown: string): readonly string[] {
  const { parts } = splitBlocks(`\n\n${markdown.replaceAll('\r\n', '\n').trim()}`)
  return parts.flatMap(({ text, gap }) =>
    codeFence.test(text) ? gap + text : ((gap + text).match(/(?:\s*\n)?[^\n]+/g) ?? []),
  )
}

/** Whoever writes in a list may have its signs and numbers written anew. */
const keyOf = (line: string) => line.trim().replace(/^(?:[-*+]|\d+\.)\s+/, '- ')

/** Lines that were changed one by one count one by one. */
function changesOf(base: readonly string[], next: readonly string[]): readonly ChangedRange[] {
  return changedRanges(base.map(keyOf), next.map(keyOf)).flatMap((range) => {
    const { start, end, nextStart, nextEnd } = range
    if (end - start !== nextEnd - nextStart) return range
    return Array.from({ length: end - start }, (_, line) => ({
      start: start + line,
      end: start + line + 1,
      nextStart: nextStart + line,
      nextEnd: nextStart + line + 1,
    }))
  })
}

const sizeOf = (changes: readonly ChangedRange[]) =>
  changes.reduce((sum, { start, end, nextStart, nextEnd }) => sum + end - start + nextEnd - nextStart, 0)

interface Place {
  readonly start: number
  readonly end: number
  readonly mine: readonly ChangedRange[]
  readonly theirs: readonly ChangedRange[]
}

/** Where the old text was changed, and by whom. */
function placesOf(mine: readonly ChangedRange[], theirs: readonly ChangedRange[]): readonly Place[] {
  const places: Place[] = []
  const all = [
    ...mine.map((change) => ({ change, mine: [change], theirs: [] })),
    ...theirs.map((change) => ({ change, mine: [], theirs: [change] })),
  ].toSorted((a, b) => a.change.start - b.change.start || a.change.end - b.change.end)
  for (const { change, ...by } of all) {
    const last = places.at(-1)
    const { start, end } = change
    if (last && (start < last.end || (start === last.start && end === last.end)))
      places[places.length - 1] = {
        start: last.start,
        end: Math.max(last.end, end),
        mine: [...last.mine, ...by.mine],
        theirs: [...last.theirs, ...by.theirs],
      }
    else places.push({ start, end, ...by })
  }
  return places
}

const isInsertion = ({ start, end }: ChangedRange) => start === end

const linesBy = (lines: readonly string[], changes: readonly ChangedRange[]) =>
  changes.flatMap(({ nextStart, nextEnd }) => lines.slice(nextStart, nextEnd))

function without(lines: readonly string[], others: readonly string[]): readonly string[] {
  const known = new Set(others.map(keyOf))
  return lines.filter((line) => !known.has(keyOf(line)))
}

export interface JoinedText {
  readonly markdown: string
  /** What the others wrote in places that the person has changed too. */
  readonly lost: string
}

/**
 * The person's text with what the others changed elsewhere. They began with one of `bases`: the one that their text has
 * most in common with.
 */
export function joinTexts(bases: readonly string[], mine: string, theirs: string): JoinedText {
  const [own, other] = [linesOf(mine), linesOf(theirs)]
  const [begun] = bases
    .map(linesOf)
    .map((base) => ({ base, changes: changesOf(base, other) }))
    .toSorted((a, b) => sizeOf(a.changes) - sizeOf(b.changes))
  const { base, changes } = begun!
  const joined: string[] = []
  const lost: string[] = []
  let next = 0
  /** How many lines the person has added so far. */
  let growth = 0
  for (const place of placesOf(changesOf(base, own), changes)) {
    joined.push(...own.slice(next, place.start + growth))
    const start = place.start + growth
    for (const change of place.mine) growth += change.nextEnd - change.nextStart - (change.end - change.start)
    next = place.end + growth
    const written = own.slice(start, next)
    const theirLines = linesBy(other, place.theirs)
    if (place.theirs.every(isInsertion)) joined.push(...written, ...without(theirLines, written))
    else if (place.mine.every(isInsertion)) joined.push(...theirLines, ...without(linesBy(own, place.mine), theirLines))
    else {
      joined.push(...written)
      lost.push(...without(theirLines, written))
    }
  }
  joined.push(...own.slice(next))
  const isMine = joined.length === own.length && joined.every((line, index) => line === own[index])
  return { markdown: isMine ? mine : `${joined.join('').trim()}\n`, lost: lost.join('').trim() }
}
