/** Which names hold every word of the search, in any order and case. */
export function nameMatcher(search: string): { readonly isSearching: boolean; matches(name: string): boolean } {
  const terms = search.toLocaleLowerCase().split(/\s+/).filter(Boolean)
  return {
    isSearching: terms.length > 0,
    matches(name) {
      const text = name.toLocaleLowerCase()
      return terms.every((term) => text.includes(term))
    },
  }
}
