import { createContext } from 'react'
import type { LibraryImageSource } from '#ui/state/api/library-link.ts'
import type { PullRequestDetails } from './links.ts'

/** What the elements of a rendered text need of the screen around it. */
export interface MarkdownOptions {
  /** Opens an http or https address the screen's own way. */
  readonly onOpenLink?: ((url: string) => void) | undefined
  readonly libraryImages?: LibraryImageSource | undefined
  /** Whether the person may load them at all. */
  readonly allowRemoteImages: boolean
  /** What they have asked for in this text: the hosts of images, and diagrams by their source. */
  readonly wanted: ReadonlySet<string>
  readonly onWant: (hostOrDiagram: string) => void
  /** All that is drawn of a longer text. */
  readonly cutText?: string | undefined
  /** Looks up a pull request by its canonical address. */
  readonly pullRequests?: ((url: string) => PullRequestDetails | null | undefined) | undefined
}

export const MarkdownOptionsContext = createContext<MarkdownOptions>({
  allowRemoteImages: false,
  wanted: new Set(),
  onWant: () => undefined,
})
export const InsideLinkContext = createContext(false)
