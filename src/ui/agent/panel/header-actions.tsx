import { createContext, type ReactNode, use } from 'react'
import { createPortal } from 'react-dom'

const HeaderSlotContext = createContext<Element | null>(null)

export const HeaderSlotProvider = HeaderSlotContext.Provider

/** Puts the controls of a Setup view beside its title. */
export function HeaderActions({ children }: { children: ReactNode }) {
  const slot = use(HeaderSlotContext)
  return slot && createPortal(children, slot)
}
