/** Whether any of the elements covers a part of the page. */
export function hasVisibleBox(elements: Iterable<Element>): boolean {
  return Array.from(elements).some((element) => {
    const { width, height } = element.getBoundingClientRect()
    return width > 0 && height > 0
  })
}

export function browserToggleAction(sidePane: string | null | undefined): 'hide' | 'show' {
  return sidePane === 'browser' ? 'hide' : 'show'
}
