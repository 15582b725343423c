import { createContext, type ReactNode, use, useState } from 'react'

const AnchorContext = createContext<HTMLElement | null>(null)

/** Where what opens from the pills of the header stands. Null outside of them. */
export const useHeaderPillAnchor = (): HTMLElement | null => use(AnchorContext)

/** The pills in the middle of the conversation's header. */
export function HeaderPillBar({ children }: { children: ReactNode }) {
  const [bar, setBar] = useState<HTMLElement | null>(null)
  return (
    <div ref={setBar} className="flex min-w-0 items-center gap-2">
      <AnchorContext value={bar}>{children}</AnchorContext>
    </div>
  )
}
