import { Button } from '#ui/base/kit/button.tsx'
import { Text } from '#ui/base/kit/text.tsx'

const failure = 'Couldn’t load earlier messages.'

export interface LoadOlderProps {
  isLoading: boolean
  hasFailed: boolean
  onLoad: () => void
}

const place = 'pointer-events-none absolute inset-x-0 top-16 z-1 justify-center'

/**
 * Offers earlier messages where the loaded ones begin. Further down, scrolling up is enough. Follows the scroller, whose
 * edges decide which of the two is shown.
 */
export function LoadOlderControl({ isLoading, hasFailed, onLoad }: LoadOlderProps) {
  return (
    <>
      {hasFailed && (
        <div className={`${place} hidden peer-data-overflow-y-start/scroller:flex`}>
          <Text size="sm" tone="muted" className="rounded-md bg-bg px-2 py-1 shadow-edge">
            {failure} Scroll up to retry.
          </Text>
        </div>
      )}
      <div className={`${place} flex peer-data-overflow-y-start/scroller:hidden`}>
        <Button
          variant="floating"
          size="compact"
          shape="pill"
          busy={isLoading}
          className="pointer-events-auto"
          onClick={onLoad}
        >
          {isLoading ? 'Loading earlier messages…' : hasFailed ? `${failure} Retry` : 'Load earlier messages'}
        </Button>
      </div>
    </>
  )
}

export function OlderFailure() {
  return (
    <Text as="p" role="alert" size="sm" tone="muted" align="center" className="py-2">
      {failure} Scroll up to retry.
    </Text>
  )
}
