/** What a field of a web page lets the person choose from. */
export interface ListOptions {
  readonly options: readonly { readonly label: string; readonly isDisabled: boolean; readonly group: string | null }[]
  readonly index: number
}

/** A field of ours with the same list. It uses nothing outside its own body, since other worlds of the page need it too. */
export function makeListField({ options, index }: ListOptions): HTMLSelectElement {
  const field = document.createElement('select')
  let place: HTMLElement = field
  let lastGroup: string | null = null
  for (const { label, isDisabled, group } of options) {
    if (group !== lastGroup) {
      place = group === null ? field : Object.assign(document.createElement('optgroup'), { label: group })
      if (place !== field) field.append(place)
      lastGroup = group
    }
    place.append(Object.assign(document.createElement('option'), { textContent: label, disabled: isDisabled }))
  }
  field.selectedIndex = index
  return field
}
