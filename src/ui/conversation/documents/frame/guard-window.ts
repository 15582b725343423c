import type { DraftSaver } from './draft-saver.ts'

/** A save that takes longer than that gets a question. */
const patience = 700

/**
 * Keeps the window open until everything is saved, and then closes it. What cannot be saved is the person's decision.
 * The core asks with an event of its own before it quits; asked again, it gets its way.
 */
export function createWindowGuard(unsaved: () => readonly DraftSaver[]): { update(): void } {
  let isLeaving = false
  let isAsking = false

  const closeWindow = () => {
    isLeaving = true
    window.close()
  }

  async function finish(): Promise<void> {
    const saving = Promise.all(unsaved().map((saver) => saver.retry()))
    const isSaved = saving.then(() => unsaved().length === 0)
    const isSavedSoon = await Promise.race([
      isSaved,
      new Promise<false>((resolve) => setTimeout(() => resolve(false), patience)),
    ])
    if (isSavedSoon) return closeWindow()
    const { askToClose } = await import('./close-question.tsx')
    const question = askToClose()
    void isSaved.then((isDone) => isDone && question.answer(true))
    if (!(await question.answered)) return
    // Otherwise it would be there again.
    for (const saver of unsaved()) saver.discard()
    closeWindow()
  }

  const refuse = (event: BeforeUnloadEvent) => {
    if (isLeaving || (isAsking && !event.isTrusted)) return
    event.preventDefault()
    if (isAsking) return
    isAsking = true
    void finish().finally(() => (isAsking = false))
  }

  return {
    /** The browser asks only a page that listens: one that hangs can be closed while nothing would be lost. */
    update() {
      if (unsaved().length > 0) addEventListener('beforeunload', refuse)
      else removeEventListener('beforeunload', refuse)
    },
  }
}
