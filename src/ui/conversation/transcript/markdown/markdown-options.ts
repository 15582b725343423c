import { createContext } from 'react'
import type { LibraryImageSource } from '#ui/state/api/library-link.ts'
import type { PullRequestDetails } from './links.ts'

/** What the elements of a rendered text need of the screen around it. */
export interface MarkdownOptions {
  /** Opens an http or https address the screen's own way. */
  readonly onOpenLink?: ((url: string) => void) | undefined
  readonly libraryImages?: LibraryImageSource | undefined
  readonly allowRemoteImages: boolean
  /** Images wait until the person wants them, and then all of the text load. */
  readonly loadRemoteImages?: (() => void) | undefined
  /** All that is drawn of a longer text. */
  readonly cutText?: string | undefined
  /** Looks up a pull request by its canonical address. */
  readonly pullRequests?: ((url: string) => PullRequestDetails | null | undefined) | undefined
}

export const MarkdownOptionsContext = createContext<MarkdownOptions>({ allowRemoteImages: true })
export const InsideLinkContext = createContext(false)
