import type { ControlFacts } from './page-scripts/page-tools.ts'

const riskyWords = [
  'pay|payment|purchase|buy|checkout|check out|place order|place your order|order now|complete order|subscribe|donate',
  'send|transfer|wire|withdraw|delete|remove|destroy|erase|discard|trash|unsubscribe|close account',
  'cancel (?:my )?(?:subscription|account|order|plan)',
].join('|')
/** Whole words. Addresses join theirs with other signs than letters. */
const riskyActionPattern = new RegExp(`(?<!\\p{L})(?:${riskyWords})(?!\\p{L})`, 'iu')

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

/** The words are English: what they cannot judge, the person does. */
const isForeign = (text: string) => !/\p{Script=Latin}/u.test(plain(text)) && !isPlainSign(plain(text))

export interface PressedControl extends ControlFacts {
  readonly unknown?: boolean
}

/** Whether a click on the control, or a key that goes to it, may pay, send or delete something. */
export function isRiskyAction(control: PressedControl, key?: string): boolean {
  const { names, form, submits, editable, button, unknown = false } = control
  const isRiskyButton = isRisky(names) || (button && isForeign(names)) || (submits && isRisky(form))
  if (key === undefined) return isRiskyButton
  if (key !== 'Enter' && key !== 'Space') return false
  if (unknown || (button && isRiskyButton)) return true
  return key === 'Enter' && (editable || isRisky(form))
}
