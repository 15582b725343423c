import { useEffect, useState } from 'react'
import { Button } from '#ui/base/kit/button.tsx'
import { Text } from '#ui/base/kit/text.tsx'

const patienceMs = 30_000

/** Stands below the models while the agent is switched to another one. */
export function ModelSwitchPending({ model, onCheck }: { model: string | null; onCheck: () => void }) {
  const [isLong, setIsLong] = useState(false)
  useEffect(() => {
    const timer = setTimeout(() => setIsLong(true), patienceMs)
    return () => clearTimeout(timer)
  }, [])
  return (
    <div role="status" className="flex items-center gap-3">
      <div className="flex-1">
        <Text as="p" weight="medium">
          {model ? `Switching to ${model}…` : 'Applying your changes…'}
        </Text>
        <Text as="p" size="sm" tone="muted">
          {isLong
            ? 'Taking longer than expected. Check the connection and try again.'
            : 'Your next message will use this model.'}
        </Text>
      </div>
      {isLong && (
        <Button variant="outline" size="compact" onClick={onCheck}>
          Check status
        </Button>
      )}
    </div>
  )
}
