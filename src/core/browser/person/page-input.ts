import { dequal } from 'dequal/lite'
import { escapeForPrompt } from '#shared/written-out.ts'
import { ToolRefusal } from '../operations/tool-result.ts'
import type { TabWork } from './command-work.ts'
import { userBrowserKeys } from './keys.ts'
import {
  controlRefScript,
  focusedControlScript,
  pressHeardScript,
  scrollScript,
  viewportScript,
} from './page-scripts.ts'
import type { ControlFacts } from './page-scripts/page-tools.ts'
import { isRiskyAction } from './risky-action.ts'

/** What was done may open a page, or not. */
const consequenceMs = 5_000

const staleRef = () => new ToolRefusal('stale_ref', 'That control is gone. Use read again for fresh refs.')

const coveredControl = () =>
  new ToolRefusal('covered', 'Something is covering that control. Close it or scroll, then read again.')

const factsOf = ({ label, names, form, submits, editable, button, language }: ControlFacts): ControlFacts => ({
  ...{ label, names, form, submits, editable, button, language },
})

/**
 * Asks the person, and answers the control as it is afterwards. They said yes to one control of one page: if either is
 * another by now, nothing is done.
 */
async function askFor<Control extends ControlFacts>(
  work: TabWork,
  action: string,
  before: Control,
  lookAgain: () => Promise<Control>,
): Promise<Control> {
  const { url } = await work.info()
  const question = { kind: 'action', agentName: work.operation.agent.name, action, url } as const
  const isAllowed = await work.ask(question, work.tab.interruption.signal)
  await work.assertAllowed()
  if (!isAllowed) {
    throw new ToolRefusal('declined', `The person didn't allow ${action}. Ask them before trying again.`)
  }
  const after = await lookAgain()
  if ((await work.info()).url !== url || !dequal(factsOf(before), factsOf(after))) throw staleRef()
  return after
}

export async function clickControl(work: TabWork): Promise<object> {
  const { browser, tab, operation, loaded } = work
  async function find() {
    const control = await browser.tabs.run(tab, controlRefScript(operation.arguments.ref, false))
    if ('missing' in control) throw staleRef()
    if (control.covered) throw coveredControl()
    return control
  }
  const { hidden } = await browser.tabs.run(tab, viewportScript)
  let control = await find()
  if (isRiskyAction(control)) {
    const label = control.label ? `“${escapeForPrompt(control.label)}”` : 'this button'
    control = await askFor(work, `clicking ${label}`, control, find)
  }
  const { x, y } = control
  const send = (type: 'mouseMoved' | 'mousePressed' | 'mouseReleased', place = { x, y }) =>
    browser.tabs.send(tab, 'Input.dispatchMouseEvent', { type, ...place, button: 'left', clickCount: 1 })
  // A tab behind others answers a move only after seconds.
  if (!hidden) await send('mouseMoved')
  await send('mousePressed')
  // The page may have put another site's button there. Let go elsewhere, it is not clicked.
  const isHeard = await browser.tabs.run(tab, pressHeardScript)
  await send('mouseReleased', isHeard ? { x, y } : { x: -1, y: -1 })
  if (!isHeard) {
    // What appears only under the pointer must be there when the agent reads again.
    await send('mouseMoved')
    throw coveredControl()
  }
  return loaded(consequenceMs)
}

export async function typeText({ browser, tab, operation, info }: TabWork): Promise<object> {
  const { ref, text } = operation.arguments
  const control = await browser.tabs.run(tab, controlRefScript(ref, true))
  if ('missing' in control) throw staleRef()
  await browser.tabs.send(tab, 'Input.insertText', { text: typeof text === 'string' ? text : '' })
  return { ...(await info()), typed: true }
}

export async function pressKey(work: TabWork): Promise<object> {
  const { browser, tab, operation, loaded } = work
  const name = operation.arguments.key
  const known = userBrowserKeys.get(name)
  if (!known) throw new ToolRefusal('invalid_key', 'That key is not supported.')
  const find = () => browser.tabs.run(tab, focusedControlScript)
  const focused = await find()
  if (isRiskyAction(focused, String(name))) {
    const place = focused.label && ` on “${escapeForPrompt(focused.label)}”`
    const { same } = await askFor(work, `pressing ${String(name)}${place}`, focused, find)
    if (!same) throw staleRef()
  }
  const { keyCode, text, ...key } = known
  const codes = { ...key, windowsVirtualKeyCode: keyCode, nativeVirtualKeyCode: keyCode }
  await browser.tabs.send(tab, 'Input.dispatchKeyEvent', { type: 'keyDown', ...codes, ...(text && { text }) })
  await browser.tabs.send(tab, 'Input.dispatchKeyEvent', { type: 'keyUp', ...codes })
  return loaded(consequenceMs)
}

export async function scrollPage({ browser, tab, operation, info }: TabWork): Promise<object> {
  const { direction } = operation.arguments
  const { width, height, hidden } = await browser.tabs.run(tab, viewportScript)
  const distance = Math.round(height * 0.8) * (direction === 'up' ? -1 : 1)
  const x = Math.round(width / 2)
  const y = Math.round(height / 2)
  // A tab behind others never answers the wheel.
  if (hidden) await browser.tabs.run(tab, scrollScript(distance))
  else {
    // The wheel turns as far on a page that the person has zoomed.
    const { zoom = 1 } = (await browser.tabs.send(tab, 'Page.getLayoutMetrics')).cssVisualViewport
    const wheel = { type: 'mouseWheel', deltaX: 0, deltaY: distance * zoom } as const
    await browser.tabs.send(tab, 'Input.dispatchMouseEvent', { ...wheel, x, y })
  }
  return { ...(await info()), scrolled: direction }
}
