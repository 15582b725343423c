import { useMinuteClock } from '#ui/base/common/minute-clock.ts'
import { Text } from '#ui/base/kit/text.tsx'
import { formatMessageTime, formatWholeTime } from '../model/time-labels.ts'

export function MessageTime({ time }: { time: string }) {
  const now = useMinuteClock()
  return (
    <Text as="time" size="sm" tone="subtle" dateTime={new Date(time).toISOString()} title={formatWholeTime(time)}>
      {formatMessageTime(time, now)}
    </Text>
  )
}
