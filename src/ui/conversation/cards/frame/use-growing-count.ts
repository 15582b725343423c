import { useEffect, useState } from 'react'

/** Long lists come in pieces, one a frame, so that none keeps the page waiting. Gives how many items to show. */
export function useGrowingCount(total: number, piece: number): number {
  const [count, setCount] = useState(piece)
  const isWhole = count >= total
  useEffect(() => {
    if (isWhole) return
    const frame = requestAnimationFrame(() => setCount(count + piece))
    return () => cancelAnimationFrame(frame)
  }, [count, piece, isWhole])
  return Math.min(count, total)
}
