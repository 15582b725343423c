import type { PageLoading } from './page-loading.ts'
import type { PageScreen } from './page-screen.ts'
import type { PageSleep } from './page-sleep.ts'
import type { PartitionBrowser, PartitionPage } from './partition-browser.ts'
import type { ViewedPage } from './viewed-page.ts'

/** What stands behind a view once its browser runs. */
export interface ViewParts {
  readonly partition: PartitionBrowser
  readonly page: PartitionPage
  readonly viewed: ViewedPage
  readonly screen: PageScreen
  readonly sleep: PageSleep
  readonly loading: PageLoading
}

/** Waits for them, and rejects when the view is closed by then. */
export type WithParts = <Result>(work: (parts: ViewParts) => Result | Promise<Result>) => Promise<Result>

/** For what nobody waits for: a page that is gone takes it along. */
export function quietly(work: Promise<unknown> | undefined): void {
  work?.catch(() => undefined)
}
