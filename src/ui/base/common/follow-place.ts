/** Tells whenever an element may stand elsewhere in the window, or has another size: at first once it is laid out. */
export function followPlace(element: Element, tell: () => void): () => void {
  const onScroll = ({ target }: Event) => {
    // To measure costs a layout, and a conversation beside the element may scroll in every frame.
    if (target instanceof Node && target.contains(element)) tell()
  }
  const end = new AbortController()
  addEventListener('scroll', onScroll, { capture: true, passive: true, signal: end.signal })
  addEventListener('resize', tell, { signal: end.signal })
  const observer = new ResizeObserver(tell)
  observer.observe(element)
  return () => {
    end.abort()
    observer.disconnect()
  }
}
