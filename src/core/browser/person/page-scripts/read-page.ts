/// <reference lib="dom" />
import type { PageTools } from './page-tools.ts'

export interface PageControl {
  /** Names the control until the next read. */
  readonly ref: string
  readonly role: string
  readonly name: string
  readonly disabled?: true
  readonly checked?: boolean
  readonly value?: string
  readonly value_hidden?: true
  readonly href?: string
}

export interface PageSnapshot {
  readonly text: string
  readonly text_truncated: boolean
  readonly controls: readonly PageControl[]
  readonly controls_truncated: boolean
}

/** What a person sees on the page, and what there is to use. */
export function readPage(tools: PageTools): PageSnapshot {
  const { controls: selector, world, member, attribute, clean, elementsOf, isButtonInput, isText, isEditable } = tools
  const textLimit = 20_000
  const controlLimit = 400
  const secretName = /pass|card|cvc|cvv|csc|iban|ssn|otp|one.?time/i

  const isSecret = (field: Element) =>
    tools.inputType(field) === 'password' ||
    field.matches(':autofill') ||
    !['', 'on', 'off'].includes(attribute(field, 'autocomplete').trim().toLowerCase()) ||
    secretName.test(`${attribute(field, 'name')} ${field.id}`)

  function isVisible(element: Element): boolean {
    const { width, height } = element.getBoundingClientRect()
    if (width <= 0 || height <= 0) return false
    const { visibility, display } = getComputedStyle(element)
    return visibility !== 'hidden' && display !== 'none'
  }

  function roleOf(element: Element): string {
    const role = clean(attribute(element, 'role'))
    if (role) return role
    if (element instanceof HTMLAnchorElement) return 'link'
    if (element instanceof HTMLSelectElement) return 'combobox'
    if (isButtonInput(element) || element instanceof HTMLButtonElement || element.localName === 'summary')
      return 'button'
    if (isText(element) || isEditable(element)) return 'textbox'
    return tools.inputType(element) || element.localName
  }

  function valueOf(element: Element): Partial<PageControl> {
    if (element instanceof HTMLSelectElement) {
      const chosen = clean(element.selectedOptions[0]?.text, 200)
      return isSecret(element) ? { value_hidden: true } : { value: chosen }
    }
    if (element instanceof HTMLInputElement && ['checkbox', 'radio'].includes(element.type)) {
      return { checked: element.checked }
    }
    if (!isText(element)) return {}
    if (isSecret(element)) return { value_hidden: true }
    const { value } = element as HTMLInputElement
    return value === '' ? {} : { value: tools.cut(value, 200) }
  }

  const controls: PageControl[] = []
  const components: ShadowRoot[] = []
  let isCut = false
  world.refs = []
  for (const element of elementsOf(document)) {
    const shadow = member(element, 'shadowRoot')
    if (shadow) components.push(shadow)
    if (isCut || !member(element, 'matches').call(element, selector) || !isVisible(element)) continue
    if (controls.length === controlLimit) {
      isCut = true
      continue
    }
    world.refs.push(element)
    const href = element instanceof HTMLAnchorElement ? element.href : ''
    controls.push({
      ref: `e${world.refs.length}`,
      role: roleOf(element),
      // What a list offers, or a field says, tells it from the others when nobody has named it.
      name: clean(tools.namesOf(element)[0] ?? (isText(element) ? '' : member(element, 'innerText'))),
      ...((element as HTMLButtonElement).disabled === true && { disabled: true }),
      ...valueOf(element),
      ...(/^https?:/.test(href) && { href: href.slice(0, 300) }),
    })
  }

  // Only the text of the page itself is found through its body.
  const parts = [member(document, 'body'), ...components.flatMap((root) => [...root.children])]
    .filter((part) => part instanceof HTMLElement)
    .filter((part) => part.checkVisibility())
    .map((part) => member(part, 'innerText'))
  const text = parts
    .filter(Boolean)
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
  return {
    text: tools.cut(text, textLimit),
    text_truncated: text.length > textLimit,
    controls,
    controls_truncated: isCut,
  }
}
