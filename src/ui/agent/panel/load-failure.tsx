import { Button } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'

/** Says that something could not be read, with the way to try again. */
export function LoadFailure({ error, onRetry }: { error: string; onRetry: () => void }) {
  return (
    <Callout
      tone="danger"
      description={error}
      action={
        <Button variant="outline" size="compact" onClick={onRetry}>
          Retry
        </Button>
      }
    />
  )
}
