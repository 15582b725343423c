/**
 * Runs in the page before its own code. Counts the transcript's rows that React renders, as its developer tools would
 * learn of them: `countRows()` begins anew and gives the most rows of one update since the last time.
 */
export function installRowCounter(): void {
  interface Fiber {
    readonly tag: number
    readonly flags: number
    readonly child: Fiber | null
    readonly sibling: Fiber | null
    readonly alternate: Fiber | null
    readonly stateNode: unknown
  }
  const hostElement = 5
  const performedWork = 1
  let most: number | null = null

  const rowOf = ({ tag, stateNode }: Fiber) =>
    tag === hostElement && (stateNode as HTMLElement).hasAttribute('data-message-id') ? stateNode : null
  const ownRow = (fiber: Fiber): unknown => {
    let next: Fiber | null = fiber
    while (next && next.tag !== hostElement) next = next.child
    return next && rowOf(next)
  }
  const visit = (fiber: Fiber, outerRow: unknown, rendered: Set<unknown>): void => {
    const row = rowOf(fiber) ?? outerRow
    if (fiber.tag !== hostElement && fiber.flags & performedWork) {
      const touched = row ?? ownRow(fiber)
      if (touched) rendered.add(touched)
    }
    // Nothing below was looked at in this update.
    if (fiber.alternate && fiber.alternate.child === fiber.child) return
    for (let child = fiber.child; child; child = child.sibling) visit(child, row, rendered)
  }

  Object.assign(globalThis, {
    __REACT_DEVTOOLS_GLOBAL_HOOK__: {
      supportsFiber: true,
      inject: () => 1,
      onCommitFiberUnmount: () => undefined,
      onCommitFiberRoot(_: number, root: { current: Fiber }) {
        if (most === null) return
        const rendered = new Set<unknown>()
        visit(root.current, null, rendered)
        most = Math.max(most, rendered.size)
      },
    },
    countRows() {
      const before = most
      most = 0
      return before
    },
    stopCountingRows: () => (most = null),
  })
}
