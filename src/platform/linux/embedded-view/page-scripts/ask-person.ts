/// <reference lib="dom" />
import type { ListOptions } from '#shared/page-stream/page-scripts/list-field.ts'
import type { PageStage, PickerRequest, Question, QuestionAnswer } from './stage-types.ts'

/** Opens what a web page cannot show in its picture: lists, calendars, questions and the choice of files. */
export function askPerson(makeListField: (list: ListOptions) => HTMLSelectElement): void {
  const stage = globalThis.pageStage!
  const { root, view, keys, say } = stage
  /** A page may ask at any time. Whoever types elsewhere meanwhile writes on there. */
  const hasFocus = (part: Element) => part.contains(root.activeElement)
  const backToPage = () => keys.focus({ preventScroll: true })

  const pickerField = (request: PickerRequest): HTMLSelectElement | HTMLInputElement => {
    const { kind, value, min, max, step } = request
    if (kind === 'select') return makeListField(request)
    return Object.assign(document.createElement('input'), { type: kind, min, max, step, value })
  }

  let endQuestion: ((isAccepted: boolean | null) => void) | null = null
  const more: Pick<PageStage, 'pick' | 'ask' | 'endQuestion' | 'withdrawQuestion' | 'chooseFiles'> = {
    /** An invisible field of ours over the page's own opens its list at the same place. */
    async pick(request) {
      if (!hasFocus(keys)) return
      const { rect, isRtl } = request
      const field = pickerField(request)
      field.className = 'picker'
      field.dir = isRtl ? 'rtl' : 'ltr'
      field.style.cssText = `left:${rect.x}px;top:${rect.y}px;width:${rect.width}px;height:${rect.height}px`
      view.append(field)
      field.focus()
      let isChosen = false
      field.addEventListener('change', () => (isChosen = true))
      field.showPicker()
      await new Promise((resolve) => setTimeout(resolve, 100))
      // No event tells that a list has closed.
      while (field.isConnected && field.matches(':open')) await new Promise(requestAnimationFrame)
      await new Promise((resolve) => setTimeout(resolve, 50))
      if (hasFocus(field)) backToPage()
      field.remove()
      if (!isChosen) return
      say({
        type: 'picked',
        choice: field instanceof HTMLSelectElement ? { index: field.selectedIndex } : { value: field.value },
      })
    },

    ask({ heading, message, fields, accept, cancel }: Question): Promise<QuestionAnswer> {
      endQuestion?.(false)
      const form = document.createElement('form')
      form.role = 'alertdialog'
      form.ariaLabel = heading
      for (const text of [heading, message]) {
        if (text) form.append(Object.assign(document.createElement('p'), { textContent: text }))
      }
      const inputs = fields.map(({ label, value, type }) =>
        Object.assign(document.createElement('input'), { type, value, ariaLabel: label, placeholder: label }),
      )
      const row = document.createElement('div')
      const no = Object.assign(document.createElement('button'), { type: 'button', textContent: cancel })
      const yes = Object.assign(document.createElement('button'), { textContent: accept })
      row.append(...(cancel === null ? [] : [no]), yes)
      form.append(...inputs, row)
      view.append(form)
      // The page takes no key until it has its answer.
      const takeFocus = () => (inputs[0] ?? yes).focus()
      if (hasFocus(keys)) {
        takeFocus()
        // As in every browser, what the person types replaces what the page proposes.
        inputs[0]?.select()
      }
      keys.addEventListener('focus', takeFocus)
      return new Promise((resolve) => {
        const end = (isAccepted: boolean | null) => {
          endQuestion = null
          keys.removeEventListener('focus', takeFocus)
          if (isAccepted !== null && hasFocus(form)) backToPage()
          form.remove()
          resolve({ isAccepted, values: inputs.map((input) => input.value) })
        }
        endQuestion = end
        form.addEventListener('submit', (event) => {
          event.preventDefault()
          end(true)
        })
        no.addEventListener('click', () => end(false))
        // Whoever is just typing into the page did not mean the question that came in between.
        const soon = () => performance.now() + 500
        let hearsKeysAt = soon()
        form.addEventListener('keydown', (event) => {
          event.stopPropagation()
          if (performance.now() < hearsKeysAt) {
            event.preventDefault()
            hearsKeysAt = soon()
          } else if (event.key === 'Escape') end(false)
        })
      })
    },
    endQuestion: () => endQuestion?.(false),
    withdrawQuestion: () => endQuestion?.(null),

    async chooseFiles({ isMultiple, accept }) {
      const field = Object.assign(document.createElement('input'), { type: 'file', multiple: isMultiple, accept })
      field.hidden = true
      // In the page, so that it lives as long as its dialog.
      view.append(field)
      try {
        return await new Promise<readonly File[]>((resolve) => {
          field.addEventListener('change', () => resolve([...(field.files ?? [])]))
          field.addEventListener('cancel', () => resolve([]))
          field.click()
        })
      } finally {
        field.remove()
      }
    },
  }
  Object.assign(stage, more)
}
