import type { JsonObject } from './checks.ts'
import { flag, listOf, number, object, recordOf, text } from './readers.ts'

/**
 * What the window showed last, as markup without any life, for the first frame of the next start. It lies among the
 * other rows of the workspace's cache, so only whoever may read these can see it.
 */
export interface LastView {
  readonly id: string
  /** The script that made it. The build names it by its content, so another build shows none of it. */
  readonly script: string
  readonly width: number
  readonly height: number
  readonly pixelRatio: number
  /** The system's wish for dark colours. */
  readonly isDark: boolean
  /** Of the page's root element: theme and colours. */
  readonly attributes: JsonObject
  /** The code that came late when this was shown, as `codeInUse` names it. */
  readonly lateCode: readonly string[]
  /** What the page itself wrote, such as the person's own colours. */
  readonly rules: string
  /** Where its messages stand. */
  readonly places: string
  readonly html: string
}

export const lastViewTable = { collection: 'last-view', version: 1 } as const

/** The element that shows it until the page is alive. */
export const lastViewElement = 'last-view'
/** The style with its `rules`, until the page writes its own. */
export const lastViewRulesElement = 'last-view-rules'
/** Lists files for after the first frame. */
export const lateCodeElement = 'late-code'

export const readLastView = recordOf<LastView>(
  {
    id: text,
    script: text,
    width: number,
    height: number,
    pixelRatio: number,
    isDark: flag,
    attributes: object,
    lateCode: listOf(text),
    rules: text,
    places: text,
    html: text,
  },
  {},
)
