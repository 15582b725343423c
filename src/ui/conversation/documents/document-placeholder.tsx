import { Skeleton } from '#ui/base/kit/skeleton.tsx'

/** Stands where a document will be, in its form. */
export const DocumentPlaceholder = () => (
  <div role="status" aria-busy aria-label="Opening…" className="flex flex-col gap-2.5 px-4 pt-18">
    <Skeleton height={20} width="44%" className="mb-1.5" />
    <Skeleton height={16} />
    <Skeleton height={16} width="92%" />
    <Skeleton height={16} width="64%" />
  </div>
)
