import { type RefObject, useEffect, useRef, useState } from 'react'
import type { BrowserBounds, BrowserCommand, BrowserPage } from '#bridge/records.ts'
import { errorText } from '#shared/api-error.ts'
import { addressToUrl } from '#shared/web-address.ts'
import { followRectangle } from './follow-rectangle.ts'
import { type NativePage, openNativePage, type NativePageOptions } from './native-page.ts'

export interface NativePageState {
  readonly page: BrowserPage
  /** What went wrong here; the page has its own. */
  readonly error: string | null
  /** Takes what a person types, too. */
  go(address: string): void
  command(command: BrowserCommand): void
  /** As in every browser, whoever has sent the page somewhere goes on there. */
  leaveToolbar(): void
}

const blank = { title: '', canGoBack: false, canGoForward: false, error: null }

/** Shows a web page where `area` stands, for as long as the component lives. */
export function useNativePage(
  options: NativePageOptions & { readonly initialUrl: string },
  area: RefObject<HTMLElement | null>,
  onPage: (page: BrowserPage) => void,
): NativePageState {
  const { initialUrl } = options
  const [page, setPage] = useState<BrowserPage>({ ...blank, url: initialUrl, loading: initialUrl !== '' })
  const [error, setError] = useState<string | null>(null)
  const native = useRef<{ readonly page: NativePage; bounds: BrowserBounds; isMounted: boolean } | null>(null)
  const latest = useRef({ options, onPage })
  useEffect(() => {
    latest.current = { options, onPage }
  })

  const fail = (reason: unknown) => setError(errorText(reason, 'This page could not be opened.'))

  function open(url: string): void {
    const { current } = native
    if (!current) return
    if (current.isMounted) return void current.page.navigate(url).catch(fail)
    current.isMounted = true
    // The page reports itself when it is there.
    setPage((last) => ({ ...last, url, loading: true }))
    current.page.mount(url, current.bounds).catch((reason: unknown) => {
      current.isMounted = false
      if (native.current !== current) return
      setPage((last) => ({ ...last, loading: false }))
      fail(reason)
    })
  }

  function leaveToolbar(): void {
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
    // A page that is not there has said so already.
    native.current?.page.command('focus').catch(() => undefined)
  }

  useEffect(() => {
    const opened = openNativePage(latest.current.options)
    const current = { page: opened, bounds: { x: 0, y: 0, width: 0, height: 0 }, isMounted: false }
    native.current = current
    const unsubscribe = opened.subscribe((next) => {
      setPage(next)
      latest.current.onPage(next)
    })
    const stopFollowing = followRectangle(area.current!, (bounds) => {
      current.bounds = bounds
      if (current.isMounted) opened.bounds(bounds).catch(fail)
    })
    if (latest.current.options.initialUrl) open(latest.current.options.initialUrl)
    return () => {
      native.current = null
      unsubscribe()
      stopFollowing()
      if (current.isMounted) opened.close().catch(() => undefined)
    }
    // eslint-disable-next-line react-hooks/exhaustive-deps
  }, [area])

  return {
    page,
    error,
    go(address) {
      const url = addressToUrl(address)
      setError(url ? null : 'Enter a website address, such as example.com.')
      if (!url) return
      open(url)
      leaveToolbar()
    },
    command(command) {
      if (command === 'reload' || command === 'stop') setError(null)
      // Its browser did not start. Asked once more, it may.
      if (command === 'reload' && !native.current?.isMounted) return open(page.url)
      native.current?.page.command(command).catch(fail)
    },
    leaveToolbar,
  }
}
