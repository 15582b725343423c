import { changedRanges } from './changed-ranges.ts'

/** A block, or a part of one, as the editor serialises it. */
export interface SerializedPiece {
  readonly type: string
  readonly text?: string
  readonly children?: readonly SerializedPiece[]
}

export type BlockChange =
  | { readonly type: 'keep' }
  | { readonly type: 'delete'; readonly old: SerializedPiece }
  | { readonly type: 'insert'; readonly next: SerializedPiece }
  | { readonly type: 'modify'; readonly old: SerializedPiece; readonly next: SerializedPiece }

/** Every reading mints new ids for the suggestions. */
const signatureOf = (block: SerializedPiece): string =>
  JSON.stringify(block, (key, value: unknown) => (key === 'suggestionId' ? undefined : value))

/** Pairs what went with what came, as far as the kinds of the blocks allow it. */
function pair(deleted: readonly SerializedPiece[], inserted: readonly SerializedPiece[]): BlockChange[] {
  const changes: BlockChange[] = []
  let rest = deleted
  for (const next of inserted) {
    const index = rest.findIndex(({ type }) => type === next.type)
    if (index === -1) changes.push({ type: 'insert', next })
    else {
      changes.push(...rest.slice(0, index).map((old) => ({ type: 'delete', old }) as const))
      changes.push({ type: 'modify', old: rest[index]!, next })
      rest = rest.slice(index + 1)
    }
  }
  return [...changes, ...rest.map((old) => ({ type: 'delete', old }) as const)]
}

export function diffBlocks(old: readonly SerializedPiece[], next: readonly SerializedPiece[]): BlockChange[] {
  const changes: BlockChange[] = []
  let place = 0
  const keepUntil = (end: number) => {
    for (; place < end; place++) changes.push({ type: 'keep' })
  }
  for (const { start, end, nextStart, nextEnd } of changedRanges(old.map(signatureOf), next.map(signatureOf))) {
    keepUntil(start)
    changes.push(...pair(old.slice(start, end), next.slice(nextStart, nextEnd)))
    place = end
  }
  keepUntil(old.length)
  return changes
}

export function textOfPiece({ type, text, children }: SerializedPiece): string {
  if (type === 'linebreak') return '\n'
  return text ?? children?.map(textOfPiece).join('') ?? ''
}

/** The first characters of a block. Of a list at least the first item stays. */
export function truncatePiece(piece: SerializedPiece, length: number): SerializedPiece {
  let left = length
  const cut = (each: SerializedPiece, isKept: boolean): SerializedPiece | null => {
    if (each.type === 'linebreak') return left-- > 0 ? each : null
    if (each.text !== undefined) {
      const text = each.text.slice(0, Math.max(0, left))
      left -= text.length
      return text === '' ? null : { ...each, text }
    }
    const children = each.children?.flatMap((child, index) => {
      const isFirstItem = each.type === 'list' && index === 0
      return cut(child, isFirstItem) ?? []
    })
    return children?.length || isKept ? { ...each, ...(children && { children }) } : null
  }
  return cut(piece, true)!
}

export function commonPrefix(a: string, b: string): number {
  let length = 0
  while (length < a.length && a[length] === b[length]) length++
  return length
}
