import { pause } from '#shared/clock.ts'
import { lazily } from '#shared/lazily.ts'
import { prefersReducedMotion } from '#ui/base/common/page-attention.ts'
import type { OpenSettings, SettingsWorkspace } from '#ui/base/shell/settings-dialogs.ts'
import { composerLabel } from '#ui/conversation/composer/composer-focus.ts'
import { type Point, pointOf } from './glide.ts'
import { createPointer, type Pointer } from './pointer.ts'
import { pageNameOf, parseUiAction, targetOf, type UiAction } from './ui-action.ts'

const searchMs = 2000

const findTarget = (target: string) => document.querySelector(`[data-ui-target="${target}"]`)

/** The hand comes from the conversation in which the agent speaks. */
function startPoint(): Point {
  const composer = document.querySelector(`section[data-conversation] fieldset[aria-label="${composerLabel}"]`)
  if (!composer) return { x: innerWidth / 2, y: innerHeight * 0.7 }
  const { left, top, width } = composer.getBoundingClientRect()
  return { x: left + width / 2, y: top + 8 }
}

async function waitForTarget(target: string, signal: AbortSignal): Promise<Element> {
  for (const until = Date.now() + searchMs; ;) {
    const found = findTarget(target)
    if (found) return found
    if (Date.now() > until) throw new Error(`Nothing is marked as ${target}`)
    await pause(32, signal)
  }
}

interface ShowOptions {
  /** The agent's name. */
  readonly label: string
  readonly data: SettingsWorkspace | null
  readonly openSettings: OpenSettings
}

async function show(
  pointer: Pointer,
  action: UiAction,
  { label, data, openSettings }: ShowOptions,
  signal: AbortSignal,
): Promise<void> {
  await pointer.appear(startPoint(), label, signal)
  const menu = findTarget('account-menu')
  if (menu) {
    await pointer.moveTo(pointOf(menu), signal)
    if (prefersReducedMotion()) await pause(120, signal)
    else await pointer.press(signal)
  }
  if (action.section !== 'appearance' && !data) throw new Error('These settings need a signed-in workspace')
  openSettings(action.section, data)
  pointer.announce(`${label} opened ${pageNameOf(action)} settings`)
  const target = await waitForTarget(targetOf(action), signal)
  await pause(220, signal)
  target.scrollIntoView({ block: 'center' })
  await pointer.moveTo(pointOf(target), signal)
  if (action.focus === undefined) return pause(900, signal)
  await pointer.ring(target, signal)
  await pause(2400, signal)
}

const sharedPointer = lazily(createPointer)
const interruptions = ['pointerdown', 'keydown', 'wheel'] as const
let running: AbortController | null = null

/** Shows the person a page of the settings. Whatever they do themselves ends it at once; so does the function it gives. */
export function runUiAction(value: unknown, options: ShowOptions): () => void {
  const action = parseUiAction(value)
  if (!action) return () => undefined
  const pointer = sharedPointer()
  if (running) {
    running.abort()
    pointer.fadeRing()
  }
  const own = (running = new AbortController())
  const stop = () => own.abort()
  const end = (fadeMs: number) => {
    for (const type of interruptions) removeEventListener(type, stop, true)
    if (running !== own) return
    running = null
    pointer.hide(fadeMs)
  }
  for (const type of interruptions) addEventListener(type, stop, { capture: true, passive: true })
  show(pointer, action, options, own.signal).then(
    () => end(240),
    () => end(0),
  )
  return stop
}
