import type { ControlFacts } from './page-scripts/page-tools.ts'
import { riskyWords } from './risky-words.ts'

/** Whole words. Addresses join theirs with other signs than letters. */
const riskyActionPattern = new RegExp(`(?<!\\p{L})(?:${Object.values(riskyWords).join('|')})(?!\\p{L})`, 'iu')

/** As a person reads it: without signs that nobody sees, and letters of any width. */
const plain = (text: string) =>
  text
    .normalize('NFKC')
    .replace(/\p{Default_Ignorable_Code_Point}/gu, '')
    .replace(/\s+/g, ' ')
    .trim()

const isRisky = (text: string) => riskyActionPattern.test(plain(text))

/** A page number, a day, a plus: nothing that could be a word. */
const isPlainSign = (text: string) => /^[\p{N}\p{P}\p{Sm}\s]+$/u.test(text)

/** What the words cannot judge, the person does. */
const isForeign = (text: string) => !/\p{Script=Latin}/u.test(plain(text)) && !isPlainSign(plain(text))

/** Many pages say nothing of their language. They are judged by the words. */
const isForeignLanguage = (language: string) => {
  const [name] = language.trim().toLowerCase().split(/[-_]/)
  return name !== '' && !Object.hasOwn(riskyWords, name!)
}

export interface PressedControl extends ControlFacts {
  readonly unknown?: boolean
}

/** Whether a click on the control, or a key that goes to it, may pay, send or delete something. */
export function isRiskyAction(control: PressedControl, key?: string): boolean {
  const { names, form, submits, editable, button, language, unknown = false } = control
  const isRiskyForm = isRisky(form) || (form !== '' && isForeignLanguage(language))
  const isRiskyButton = isRisky(names) || (button && isForeign(names)) || (submits && isRiskyForm)
  if (key === undefined) return isRiskyButton
  if (key !== 'Enter' && key !== 'Space') return false
  if (unknown || (button && isRiskyButton)) return true
  return key === 'Enter' && (editable || isRiskyForm)
}
