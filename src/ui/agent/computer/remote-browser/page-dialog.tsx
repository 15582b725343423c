import { type RefObject, useRef, useState } from 'react'
import { Button } from '#ui/base/kit/button.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#ui/base/kit/dialog.tsx'
import { Input } from '#ui/base/kit/input.tsx'
import type { PageDialog as Question, RemoteBrowserClient } from './client/snapshot.ts'

export interface PageDialogProps {
  client: RemoteBrowserClient
  dialog: Question
  container: RefObject<HTMLElement | null>
  /** Has the focus while the person types into the page. */
  field: RefObject<HTMLElement | null>
}

/** What the remote page asks. The page stands still until it is answered. */
export function PageDialog({ client, dialog, container, field }: PageDialogProps) {
  const [typed, setTyped] = useState<string | null>(null)
  const input = useRef<HTMLInputElement>(null)
  const accept = useRef<HTMLButtonElement>(null)
  const text = typed ?? dialog.defaultPrompt ?? ''
  return (
    <Dialog open modal={false} disablePointerDismissal onOpenChange={(isOpen) => !isOpen && client.answerDialog(false)}>
      <DialogContent
        layout="inset"
        showClose={false}
        container={container}
        // Whoever writes to the agent meanwhile must not write to the page.
        initialFocus={() => document.activeElement === field.current && (input.current ?? accept.current)}
        className="wrap-anywhere"
      >
        <form
          className="contents"
          onSubmit={(event) => {
            event.preventDefault()
            client.answerDialog(true, text)
          }}
        >
          <DialogHeader>
            <DialogTitle>Message from this page</DialogTitle>
            <DialogDescription className="max-h-60 overflow-y-auto whitespace-pre-wrap">
              {dialog.message || (dialog.type === 'beforeunload' && 'Leave this page? Changes may not be saved.')}
            </DialogDescription>
          </DialogHeader>
          {dialog.type === 'prompt' && (
            <Input
              ref={input}
              aria-label="Page response"
              value={text}
              onFocus={(event) => event.currentTarget.select()}
              onChange={(event) => setTyped(event.target.value)}
            />
          )}
          <DialogFooter>
            {dialog.type !== 'alert' && (
              <Button type="button" variant="outline" onClick={() => client.answerDialog(false)}>
                Cancel
              </Button>
            )}
            <Button ref={accept} type="submit" variant="primary">
              OK
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  )
}
