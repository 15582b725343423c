import type { ReactNode } from 'react'

/** Whether there is anything to show: an empty text counts as nothing. */
export const hasContent = (content: ReactNode) =>
  content !== undefined && content !== null && content !== false && content !== ''
