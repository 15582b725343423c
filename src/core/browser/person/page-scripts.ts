import { escapeForPrompt } from '#shared/written-out.ts'
import { removeBadge, showBadge } from './page-scripts/agent-badge.ts'
import { findControl, isPressHeard } from './page-scripts/find-control.ts'
import { focusedControl } from './page-scripts/focused-control.ts'
import { pageTools, type PageTools } from './page-scripts/page-tools.ts'
import { readPage } from './page-scripts/read-page.ts'
import { isLoaded, readViewport, scrollByScript } from './page-scripts/viewport.ts'

/** An expression for a page, and what it answers there. */
export interface PageScript<Result> {
  readonly expression: string
  /** Never there: only the compiler reads it. */
  readonly result?: Result
}

const alone = <Result>(script: () => Result): PageScript<Result> => ({ expression: `(${String(script)})()` })

const withTools = <Args extends readonly unknown[], Result>(
  script: (tools: PageTools, ...args: Args) => Result,
  ...args: Args
): PageScript<Result> => {
  const values = args.map((value) => `, ${JSON.stringify(value)}`)
  return { expression: `(${String(script)})((${String(pageTools)})()${values.join('')})` }
}

const nameLimit = 60

export const agentBadgeScript = (agentName: string) =>
  withTools(showBadge, Array.from(escapeForPrompt(agentName)).slice(0, nameLimit).join(''))
export const badgeRemovalScript = alone(removeBadge)
export const readPageScript = withTools(readPage)
export const pressHeardScript = withTools(isPressHeard)
export const focusedControlScript = withTools(focusedControl)
export const viewportScript = alone(readViewport)
export const loadedScript = alone(isLoaded)
export const scrollScript = (distance: number) => withTools(scrollByScript, distance)

/** A ref that was never handed out finds nothing. */
export const controlRefScript = (ref: unknown, takeFocus: boolean) => {
  const place = typeof ref === 'string' && /^e\d{1,4}$/.test(ref) ? Number(ref.slice(1)) : 0
  return withTools(findControl, place, takeFocus)
}
