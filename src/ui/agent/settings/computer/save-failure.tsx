import type { RecordControl, RecordState } from '#ui/base/common/record-control.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'

export interface SaveFailureProps<T> {
  state: Pick<RecordState<T>, 'error' | 'loading'>
  control: Pick<RecordControl<T>, 'load'>
}

/** Why a change was not saved. Somebody else may have been faster, and then it only works on what they left. */
export const SaveFailure = <T,>({ state: { error, loading }, control }: SaveFailureProps<T>) =>
  error && (
    <Callout
      tone="danger"
      description={error}
      action={
        <Button variant="outline" size="compact" disabled={loading} onClick={() => void control.load()}>
          Refresh
        </Button>
      }
    />
  )
