import { $getNodeByKey, type LexicalEditor, type LexicalNode, mergeRegister, type NodeKey } from 'lexical'

/** Follows the nodes of one kind, so that a letter costs no walk through the document. */
export function followNodes<T extends LexicalNode>(editor: LexicalEditor, kind: new (...args: never[]) => T) {
  const keys = new Set<NodeKey>()
  let isStale = true
  const stop = mergeRegister(
    editor.registerMutationListener(
      kind as never,
      (mutations) => {
        isStale = true
        for (const [key, change] of mutations) {
          if (change === 'destroyed') keys.delete(key)
          else keys.add(key)
        }
      },
      { skipInitialization: false },
    ),
    // A letter in their text does not change the nodes themselves.
    editor.registerUpdateListener(({ dirtyElements }) => {
      isStale ||= dirtyElements.keys().some((key) => keys.has(key))
    }),
  )
  return {
    stop,
    isStale: () => isStale,
    /** In the order of the document. */
    $read(): T[] {
      isStale = false
      const elements = new Map([...keys].map((key) => [key, editor.getElementByKey(key)]))
      return [...keys]
        .filter((key) => elements.get(key))
        .toSorted((a, b) =>
          elements.get(a)!.compareDocumentPosition(elements.get(b)!) & Node.DOCUMENT_POSITION_FOLLOWING ? -1 : 1,
        )
        .flatMap((key) => ($getNodeByKey(key) as T | null) ?? [])
    },
  }
}
