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

/** A table for more blocks than that would be slower than what it saves. */
const maxTable = 4_000_000

/** How many blocks both texts have in common from each place on. */
function commonLengths(old: readonly string[], next: readonly string[]): Uint32Array {
  const width = next.length + 1
  const lengths = new Uint32Array((old.length + 1) * width)
  for (let i = old.length - 1; i >= 0; i--)
    for (let j = next.length - 1; j >= 0; j--)
      lengths[i * width + j] =
        old[i] === next[j]
          ? lengths[(i + 1) * width + j + 1]! + 1
          : Math.max(lengths[(i + 1) * width + j]!, lengths[i * width + j + 1]!)
  return lengths
}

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
  const [oldKeys, nextKeys] = [old.map(signatureOf), next.map(signatureOf)]
  let start = 0
  while (start < old.length && start < next.length && oldKeys[start] === nextKeys[start]) start++
  let end = 0
  while (end < Math.min(old.length, next.length) - start && oldKeys.at(-1 - end) === nextKeys.at(-1 - end)) end++
  const [oldEnd, nextEnd] = [old.length - end, next.length - end]

  const changes: BlockChange[] = Array.from({ length: start }, () => ({ type: 'keep' }))
  const width = nextEnd - start + 1
  const isTooLarge = width * (oldEnd - start + 1) > maxTable
  const common = isTooLarge ? null : commonLengths(oldKeys.slice(start, oldEnd), nextKeys.slice(start, nextEnd))
  const commonAt = (i: number, j: number) => common?.[(i - start) * width + j - start] ?? 0
  let deleted: SerializedPiece[] = []
  let inserted: SerializedPiece[] = []
  const finishRun = () => {
    changes.push(...pair(deleted, inserted))
    deleted = []
    inserted = []
  }
  for (let i = start, j = start; i < oldEnd || j < nextEnd;) {
    if (i < oldEnd && j < nextEnd && oldKeys[i] === nextKeys[j]) {
      finishRun()
      changes.push({ type: 'keep' })
      i++
      j++
    } else if (j < nextEnd && (i >= oldEnd || commonAt(i, j + 1) >= commonAt(i + 1, j))) inserted.push(next[j++]!)
    else deleted.push(old[i++]!)
  }
  finishRun()
  return [...changes, ...Array.from({ length: end }, () => ({ type: 'keep' }) as const)]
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
