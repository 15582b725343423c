import { Text } from '#ui/base/kit/text.tsx'

/** Holds the place of an image that the agent is making. */
export function ImageGenerationPlaceholder() {
  return (
    <div role="status" className="flex flex-col gap-2">
      <Text size="sm" tone="muted" sheen className="w-fit">
        Sketching it out
      </Text>
      <span aria-hidden className="agent-image-sketch block aspect-square w-72 max-w-full rounded-xl" />
    </div>
  )
}
