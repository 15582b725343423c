import { Text } from '#ui/base/kit/text.tsx'

export const LoadingView = () => (
  <Text as="div" role="status" tone="muted" className="grid min-h-40 place-items-center">
    Loading panel…
  </Text>
)
