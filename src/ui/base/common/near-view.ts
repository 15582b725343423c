/** For an observer of what comes near the visible area. The margin around the window says nothing of a scrolling column. */
export const nearView: IntersectionObserverInit = { rootMargin: '200px', scrollMargin: '200px' }
