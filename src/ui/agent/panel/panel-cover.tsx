import { createContext, type ReactNode, use } from 'react'
import { createPortal } from 'react-dom'

const PanelCoverContext = createContext<Element | null>(null)

export const PanelCoverProvider = PanelCoverContext.Provider

/** Stands in the place of the view that it belongs to, as high as the panel. It scrolls by itself. */
export function PanelCover({ children }: { children: ReactNode }) {
  const place = use(PanelCoverContext)
  return place && createPortal(children, place)
}
