import { createRoot } from 'react-dom/client'
import {
  AlertDialog,
  AlertDialogContent,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
} from '#ui/base/kit/alert-dialog.tsx'
import { Button } from '#ui/base/kit/button.tsx'

export interface CloseQuestion {
  readonly answered: Promise<boolean>
  answer(isDiscarded: boolean): void
}

/** Stands over whatever the window shows, also when nobody is signed in any more. */
export function askToClose(): CloseQuestion {
  const { promise, resolve } = Promise.withResolvers<boolean>()
  const container = document.body.appendChild(document.createElement('div'))
  const root = createRoot(container)
  root.render(
    <AlertDialog open onOpenChange={() => resolve(false)}>
      <AlertDialogContent>
        <AlertDialogHeader>
          <AlertDialogTitle>Close without saving?</AlertDialogTitle>
        </AlertDialogHeader>
        <AlertDialogFooter>
          <Button variant="outline" onClick={() => resolve(false)}>
            Keep editing
          </Button>
          <Button variant="danger" onClick={() => resolve(true)}>
            Discard
          </Button>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>,
  )
  const answered = promise.finally(() => {
    root.unmount()
    container.remove()
  })
  return { answered, answer: resolve }
}
