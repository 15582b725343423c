import { isAnyText } from '#shared/checks.ts'
import type { ChoicePayload } from '#shared/records/choice.ts'

/** How the options are shown: as rows to read, as a few words side by side, or in a menu. */
export function choicePresentation({ multiple, options }: ChoicePayload): 'rows' | 'segmented' | 'menu' {
  const explains = options.some(({ description = '' }) => !isAnyText(description, 40))
  if (multiple || (options.length <= 5 && explains)) return 'rows'
  const areShort = options.every(({ label }) => isAnyText(label, 14))
  return options.length <= 4 && areShort && !options.some(({ recommended }) => recommended) ? 'segmented' : 'menu'
}

/** "2 other options not chosen: Now, Later" */
export function restText({ options }: ChoicePayload, chosen: readonly string[]): string | null {
  const rest = options.filter(({ value }) => !chosen.includes(value))
  if (rest.length === 0) return null
  const noun = rest.length === 1 ? 'option' : 'options'
  const names = rest.length <= 5 ? `: ${rest.map(({ label }) => label).join(', ')}` : ''
  return `${rest.length} ${chosen.length > 0 ? `other ${noun} not chosen` : `${noun} offered`}${names}`
}
