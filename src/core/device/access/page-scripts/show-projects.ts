/// <reference lib="dom" />

/** What the window shows. Everything in it is written out already. */
export interface ProjectsShown {
  readonly roots: readonly string[]
  readonly choices: readonly {
    readonly grantId: string
    readonly agent: string
    readonly sender: string
    readonly ids: string
  }[]
  /** About them. */
  readonly offer: string
  readonly selectedGrants: readonly string[]
  readonly status: string
  readonly canChoose: boolean
  readonly canAllow: boolean
}

export type ProjectAction =
  | { readonly kind: 'choose' | 'allow' }
  | { readonly kind: 'trust'; readonly grantId: string; readonly selected: boolean }

/** Shows how far the setup is and gives what the person does next. Until the next call, nothing but Cancel works. */
export function showProjects(shown: ProjectsShown): Promise<ProjectAction> {
  const { roots, choices, offer, selectedGrants, status, canChoose, canAllow } = shown
  const find = <Kind extends HTMLElement>(name: string) => document.querySelector<Kind>(`#${name}`)!
  const choose = find<HTMLButtonElement>('choose')
  const allow = find<HTMLButtonElement>('allow')
  const agents = find('agents')

  find('roots').replaceChildren(
    ...roots.map((root) => Object.assign(document.createElement('li'), { textContent: root, title: root })),
  )
  find('status').textContent = status
  find('offer').textContent = offer
  choose.textContent = roots.length > 0 ? 'Change projects' : 'Choose projects…'
  choose.disabled = !canChoose
  allow.disabled = !canAllow

  // Once, so that the focus stays where it is.
  if (agents.childElementCount === 0) {
    for (const { grantId, agent, sender, ids } of choices) {
      const box = Object.assign(document.createElement('input'), { type: 'checkbox', value: grantId })
      const text = document.createElement('span')
      text.append(
        Object.assign(document.createElement('b'), { textContent: agent }),
        Object.assign(document.createElement('small'), { textContent: `Sender: ${sender}` }),
      )
      const row = Object.assign(document.createElement('label'), { title: ids })
      row.append(box, text)
      agents.append(row)
    }
  }
  const boxes = [...agents.querySelectorAll('input')]
  for (const box of boxes) {
    box.checked = selectedGrants.includes(box.value)
    box.disabled = !canChoose
  }
  if (document.activeElement === document.body) choose.focus()

  return new Promise((resolve) => {
    let isBusy = false
    const act = (event: Event, action: ProjectAction, delay = 0) => {
      if (isBusy || !event.isTrusted) return
      isBusy = true
      if (action.kind === 'choose') choose.disabled = allow.disabled = true
      setTimeout(() => resolve(action), delay)
    }
    choose.onclick = (event) => act(event, { kind: 'choose' })
    // The second press of a double click must find this window, and not what lies below it.
    allow.onclick = (event) => act(event, { kind: 'allow' }, event.detail > 0 ? 300 : 0)
    for (const box of boxes) {
      box.onchange = (event) => {
        const { value: grantId, checked: selected } = box
        if (isBusy) box.checked = selectedGrants.includes(grantId)
        else act(event, { kind: 'trust', grantId, selected })
      }
    }
  })
}

/** Settles when the person wants none of it. */
export function waitForCancel(): Promise<void> {
  return new Promise((resolve) => {
    document.querySelector<HTMLElement>('#cancel')!.addEventListener('click', (event) => {
      // Here too, the second press of a double click must find this window.
      if (event.isTrusted) setTimeout(resolve, event.detail > 0 ? 300 : 0)
    })
    addEventListener('keydown', (event) => {
      if (event.key !== 'Escape' || !event.isTrusted) return
      event.preventDefault()
      resolve()
    })
  })
}
