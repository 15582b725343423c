import { EmptyState } from '#ui/base/kit/empty-state.tsx'
import { Skeleton } from '#ui/base/kit/skeleton.tsx'
import { useTranscript } from './transcript-context.ts'

export function LoadingConversation() {
  return (
    <div role="status" aria-busy aria-label="Loading conversation" className="flex flex-col py-2">
      <Skeleton width="58%" height={40} className="self-end rounded-xl" />
      <div className="grid grid-cols-[28px_minmax(0,1fr)] gap-x-3 pt-6">
        <Skeleton shape="circle" width={28} />
        <div className="flex flex-col gap-3">
          <Skeleton width={72} height={12} className="mt-1 mb-1" />
          <Skeleton width="94%" height={12} />
          <Skeleton height={12} />
          <Skeleton width="64%" height={12} />
        </div>
      </div>
      <Skeleton width="42%" height={40} className="mt-6 self-end rounded-xl" />
      <div className="grid grid-cols-[28px_minmax(0,1fr)] gap-x-3 pt-6">
        <Skeleton shape="circle" width={28} />
        <Skeleton width="80%" height={12} className="mt-2" />
      </div>
    </div>
  )
}

export function EmptyConversation() {
  const { agent } = useTranscript()
  return (
    <EmptyState
      size="lg"
      media={agent && <span className="size-14 *:size-full">{agent.avatar}</span>}
      title="Give this agent a task or ask a question."
    />
  )
}
