import { writeOutHidden, escapeForPrompt } from '#shared/written-out.ts'
import type { Question, Questions } from '../../question-contract.ts'
import type { LinuxWindow } from '../main-window.ts'
import { windowNaming } from '../window-class.ts'
import { commandParts } from './command-parts.ts'
import { askQuestion, type WrittenQuestion } from './page-scripts/ask-question.ts'
import { createQuestionBrowser } from './question-browser.ts'
import { openSmallWindow, type SmallWindowOptions } from './small-window.ts'
import { questionMarkup } from './style.ts'

export interface LinuxQuestions extends Questions {
  closeAll(): Promise<void>
}

/** No part of it can hide, or begin a line of its own. */
const writtenOut = ({ facts = [], command, ...question }: Question): WrittenQuestion => ({
  ...question,
  message: escapeForPrompt(question.message),
  facts: facts.map(({ label, value, id }) => ({
    label,
    value: escapeForPrompt(value),
    ...(id !== undefined && { id: escapeForPrompt(id) }),
  })),
  ...(question.note !== undefined && { note: writeOutHidden(question.note) }),
  command: command === undefined ? null : commandParts(command),
})

export function createQuestions(options: {
  /** Without one nobody can be asked. */
  owner(): LinuxWindow | null
  readonly applicationName: () => string
  profileFolder(): string
  readonly isHeadless: () => boolean
  readonly extraSwitches: readonly string[]
}): LinuxQuestions {
  const naming = () => windowNaming(options.applicationName())
  const browser = createQuestionBrowser({ ...options, windowClass: () => naming().windowClass })
  const hasDisplay = () => !options.isHeadless() && Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY)
  const owner = () => {
    const window = options.owner()
    return window && !window.isDestroyed() && hasDisplay() ? window : null
  }

  /** Says nothing of the question, since other programs may read how a browser was called. */
  const address = (title: string) => {
    const policy = `default-src 'none'; style-src 'unsafe-inline'; font-src data:; base-uri 'none'; form-action 'none'`
    const html = `<!doctype html><html lang="en"><meta http-equiv="Content-Security-Policy" content="${policy}">
      <title>${title.replace(/[<&]/g, '')}</title><body style="color-scheme:light dark;background:light-dark(#fafafa,#171717)">`
    return `data:${naming().startType},${encodeURIComponent(html)}`
  }

  const open = async (window: Omit<SmallWindowOptions, 'address'> & { title: string }, signal: AbortSignal) => {
    const below = owner()
    if (!below || signal.aborted) return null
    return openSmallWindow(browser, below, { ...window, address: address(window.title) }, signal)
  }

  const askInWindow = async (question: Question, signal: AbortSignal) => {
    const { title, cancelButton } = question
    const window = await open({ title, markup: questionMarkup, width: 512, height: 440 }, signal)
    if (!window) return cancelButton
    const cancelled = window.closed.then(
      () => cancelButton,
      () => cancelButton,
    )
    try {
      const answer = window.run(askQuestion, [writtenOut(question)])
      // Only an edge would be out of sight without it.
      window.fit().catch(() => undefined)
      return await Promise.race([cancelled, answer])
    } finally {
      window.close()
    }
  }

  return {
    canAsk: () => owner() !== null,
    prepare() {
      if (owner()) browser.prepare()
    },
    ask(question, signal) {
      // Its window may still be on its way, which then closes when it comes.
      const { promise: aborted, resolve } = Promise.withResolvers<number>()
      const stop = () => resolve(question.cancelButton)
      signal.addEventListener('abort', stop)
      return Promise.race([aborted, askInWindow(question, signal)]).finally(() =>
        signal.removeEventListener('abort', stop),
      )
    },
    openForm: open,
    closeAll: browser.close,
  }
}
