/// <reference lib="dom" />

/** What the scripts keep beside a page, where the page cannot see it. */
export interface AgentWorld {
  /** Handed out by the last read. */
  refs: Element[]
  /** The control that was asked about last. */
  asked?: Element
  /** The control that is to be clicked. */
  found?: Element
  /** What the last press has met since then. */
  pressed?: readonly EventTarget[]
  hear?: (event: Event) => void
  badge?: HTMLElement
  showName?: (name: string) => void
}

/** What decides whether the person is asked before an agent uses a control. */
export interface ControlFacts {
  /** What the person is shown. */
  readonly label: string
  /** Everything that the control is called, in any way. */
  readonly names: string
  /** What its form offers to do. */
  readonly form: string
  readonly submits: boolean
  readonly editable: boolean
  /** Does something when it is pressed, as a button or a link does. */
  readonly button: boolean
  /** Of the page, as it says itself. */
  readonly language: string
}

export type PageTools = ReturnType<typeof pageTools>

/**
 * What the scripts that run beside a web page share. It runs there too, so it may use nothing outside its own body, and
 * nothing that the page could have changed.
 */
export function pageTools() {
  const controls =
    'a[href], button, input:not([type=hidden i]), select, textarea, summary, [contenteditable]:not([contenteditable=false i]), ' +
    ['button', 'link', 'checkbox', 'radio', 'tab', 'menuitem', 'option', 'switch', 'textbox', 'combobox']
      .map((role) => `[role~=${role} i]`)
      .join(', ')
  const shared = globalThis as unknown as { __quillmar?: AgentWorld }
  const world = (shared.__quillmar ??= { refs: [] })
  // The badge brings this into most documents before the page can swallow a press. One that writes itself anew forgets it.
  world.hear ??= (event) => event.isTrusted && (world.pressed = event.composedPath())
  addEventListener('pointerdown', world.hear, { capture: true })

  /** A field of a form, or of the document, that is named like one of its members would hide that member. */
  const member = <Owner extends object, Name extends keyof Owner>(owner: Owner, name: Name): Owner[Name] =>
    Reflect.get(Object.getPrototypeOf(owner), name, owner)
  const all = (root: ParentNode, selector: string) => [
    ...(member(root, 'querySelectorAll').call(root, selector) as NodeListOf<HTMLElement>),
  ]
  const attribute = (element: Element, name: string): string =>
    (member(element, 'getAttribute').call(element, name) as string | null) ?? ''

  /** Half an emoji at the end would be no text any more, which strict services refuse. */
  const cut = (text: string, limit: number) => text.slice(0, limit).toWellFormed()
  const clean = (text: string | null | undefined, limit = 120) => cut((text ?? '').replace(/\s+/g, ' ').trim(), limit)

  /** Every element in the order of the page, with those of open shadow trees. */
  function* elementsOf(root: Document | ShadowRoot): Generator<HTMLElement> {
    for (const element of all(root, '*')) {
      yield element
      const shadow = member(element, 'shadowRoot')
      if (shadow) yield* elementsOf(shadow)
    }
  }

  /** All text inside, also what a component shows or places itself. */
  function innerText(node: Node): string {
    if (node instanceof Text) return node.data
    if (node instanceof HTMLStyleElement || node instanceof HTMLScriptElement) return ''
    const placed = node instanceof HTMLSlotElement ? node.assignedNodes() : []
    const inside = (node instanceof Element && member(node, 'shadowRoot')) || node
    return [...(placed.length > 0 ? placed : member(inside, 'childNodes'))].map(innerText).join(' ')
  }

  const inputType = (element: Element) => (element instanceof HTMLInputElement ? element.type : '')
  const isButtonInput = (element: Element) => ['submit', 'button', 'reset', 'image'].includes(inputType(element))
  const isText = (element: Element) =>
    element instanceof HTMLTextAreaElement ||
    (element instanceof HTMLInputElement && !isButtonInput(element) && !['checkbox', 'radio'].includes(element.type))
  const isEditable = (element: Element) => element instanceof HTMLElement && member(element, 'isContentEditable')
  const labelsOf = (element: Element) =>
    [...((element as HTMLInputElement).labels ?? [])].map((label) => innerText(label))

  /** By falling weight. What somebody wrote or chose is no name. */
  function namesOf(element: HTMLElement): string[] {
    const isFilled = isText(element) || element instanceof HTMLSelectElement || isEditable(element)
    return [
      attribute(element, 'aria-label'),
      ...(element instanceof HTMLFormElement ? [] : labelsOf(element)),
      attribute(element, 'placeholder'),
      attribute(element, 'title'),
      attribute(element, 'alt'),
      isButtonInput(element) ? (element as HTMLInputElement).value : '',
      ...(isFilled ? [] : [clean(member(element, 'innerText')) || innerText(element)]),
      ...(isFilled ? [] : all(element, '[alt], [aria-label], [title]')).flatMap((inner) =>
        ['alt', 'aria-label', 'title'].map((name) => attribute(inner, name)),
      ),
    ]
      .map((name) => clean(name, 1000))
      .filter(Boolean)
  }

  function formText(element: Element): string {
    const form =
      (element as HTMLInputElement).form ?? (member(element, 'closest').call(element, 'form') as HTMLFormElement)
    if (!(form instanceof HTMLFormElement)) return ''
    const buttons = [...member(form, 'elements'), ...all(form, 'input[type=image i]')].filter(
      (field) => isButtonInput(field) || field instanceof HTMLButtonElement || field.localName.includes('-'),
    ) as HTMLElement[]
    return clean(
      [...buttons.flatMap(namesOf), attribute(form, 'action'), attribute(form, 'aria-label')].join(' '),
      4000,
    )
  }

  return {
    ...{ controls, world, member, all, attribute, clean, elementsOf, innerText, isButtonInput, isText, isEditable },
    ...{ cut, namesOf, inputType },

    factsOf(element: HTMLElement): ControlFacts {
      const names = namesOf(element)
      const isField = isText(element) || element instanceof HTMLSelectElement || isEditable(element)
      const isBox = ['checkbox', 'radio'].includes(inputType(element))
      return {
        label: clean(names[0]),
        names: clean([...names, isButtonInput(element) ? (element as HTMLInputElement).value : ''].join(' '), 4000),
        form: formText(element),
        submits:
          ['submit', 'image'].includes(inputType(element)) ||
          (element instanceof HTMLButtonElement && element.type === 'submit' && element.form !== null),
        editable: isEditable(element),
        button: !isField && !isBox,
        language: attribute(member(document, 'documentElement'), 'lang'),
      }
    },
  }
}
