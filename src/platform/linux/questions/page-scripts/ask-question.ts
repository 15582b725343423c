/// <reference lib="dom" />
import type { Question } from '../../../question-contract.ts'

export interface CommandPart {
  readonly text: string
  readonly kind: 'frame' | 'said' | 'hidden'
}

/** Everything in it is written out already. */
export interface WrittenQuestion extends Omit<Question, 'command'> {
  readonly command: readonly CommandPart[] | null
}

/** Shows the question and gives the place of the chosen button. */
export function askQuestion(question: WrittenQuestion): Promise<number> {
  const { message, facts = [], command, note, buttons, defaultButton, cancelButton } = question
  const element = <Name extends keyof HTMLElementTagNameMap>(name: Name, ...content: readonly (string | Node)[]) => {
    const made = document.createElement(name)
    made.append(...content)
    return made
  }
  const content = document.querySelector('main')!
  content.querySelector('h1')!.textContent = message

  if (facts.length > 0) {
    const list = element('dl')
    for (const { label, value, id } of facts) {
      const text = element('dd', element('b', value), ...(id === undefined ? [] : [' (', element('bdi', id), ')']))
      list.append(element('div', element('dt', `${label}: `), text))
    }
    content.append(list)
  }

  const end = element('i')
  if (!command) content.querySelector('svg')!.remove()
  else {
    const tags = { frame: 'span', said: 'b', hidden: 'mark' } as const
    const text = element('pre', ...command.map((part) => element(tags[part.kind], part.text)), end)
    // A name of its own would be read out in place of the command.
    text.tabIndex = 0
    content.append(text)
  }
  if (note !== undefined) content.append(element('small', note))

  const row = element('footer')
  const made = buttons.map((label) => element('button', label))
  row.append(...made)
  document.body.append(row)

  const waiting = command ? made.filter((_, place) => place !== cancelButton) : []
  for (const button of waiting) {
    button.disabled = true
    button.title = 'Read the command to its end first'
  }
  const watcher = new IntersectionObserver((entries) => {
    if (!entries.some(({ isIntersecting }) => isIntersecting)) return
    watcher.disconnect()
    for (const button of waiting) {
      button.disabled = false
      button.title = ''
    }
  })
  if (command) watcher.observe(end)

  // Whoever was just writing or clicking elsewhere did not mean this window, which came in between.
  const soon = () => performance.now() + 500
  let wakesAt = Infinity
  let hearsKeysAt = soon()
  requestAnimationFrame(() => (wakesAt = soon()))
  addEventListener('focus', () => (hearsKeysAt = soon()))
  const isMeant = (event: Event) => event.isTrusted && performance.now() >= wakesAt
  /** The second press of a double click must find this window, and not what lies below it. */
  const doubleClickMs = 300

  return new Promise((resolve) => {
    made.forEach((button, place) =>
      button.addEventListener('click', (event) => {
        if (isMeant(event)) setTimeout(() => resolve(place), event.detail > 0 ? doubleClickMs : 0)
      }),
    )
    addEventListener(
      'keydown',
      (event) => {
        if (!isMeant(event) || performance.now() < hearsKeysAt) {
          event.preventDefault()
          hearsKeysAt = soon()
        } else if (event.key === 'Escape') resolve(cancelButton)
      },
      { capture: true },
    )
    // Whoever listens hears the question with the button that has the focus.
    made[defaultButton]!.setAttribute('aria-describedby', 'question')
    // Enlarged, the way to it would lead past a command that nobody has read.
    made[defaultButton]!.focus({ preventScroll: true })
  })
}
