import { type ReactNode, useEffect, useRef, useState } from 'react'
import { Avatar } from './avatar.tsx'

const retries = 3
const firstDelay = 2000

/** A small picture from elsewhere. A load that fails is tried again a few times before the fallback stays. */
export function PreviewIcon({ src, fallback }: { src?: string | undefined; fallback?: ReactNode }) {
  return <RetryingIcon key={src} src={src} fallback={fallback} />
}

function RetryingIcon({ src, fallback }: { src: string | undefined; fallback: ReactNode }) {
  const [attempt, setAttempt] = useState(0)
  const timer = useRef<number | null>(null)

  useEffect(
    () => () => {
      if (timer.current !== null) clearTimeout(timer.current)
      timer.current = null
    },
    [],
  )

  const retryLater = () => {
    if (attempt >= retries || timer.current !== null) return
    timer.current = window.setTimeout(
      () => {
        timer.current = null
        setAttempt(attempt + 1)
      },
      firstDelay * 2 ** attempt,
    )
  }

  return (
    <Avatar
      // A new image element asks for the address again.
      key={attempt}
      size="xs"
      shape="rounded"
      appearance="bare"
      src={src}
      fallback={fallback}
      imageProps={{
        referrerPolicy: 'no-referrer',
        onLoadingStatusChange: (status) => {
          if (status === 'error') retryLater()
        },
      }}
    />
  )
}
