import { Callout } from '#ui/base/kit/callout.tsx'

/** Stands below a long form, and at the edge of the view for whoever pressed a button further up. */
export const PinnedError = ({ error }: { error: string | null }) =>
  error && (
    <div className="sticky bottom-0 z-10 rounded-lg bg-bg">
      <Callout tone="danger" description={error} />
    </div>
  )
