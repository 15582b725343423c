import { type ReactNode, useEffect, useRef, useState } from 'react'
import type { BrowserPage } from '#bridge/records.ts'
import { errorText } from '#shared/api-error.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { FailureText } from '#ui/base/kit/text.tsx'
import type { NativePageOptions } from './native-page.ts'
import { PageToolbar } from './page-toolbar.tsx'
import { useNativePage } from './use-native-page.ts'

export interface LocalPageProps extends NativePageOptions {
  /** Empty shows the home. */
  initialUrl: string
  onPage: (page: BrowserPage) => void
  renderHome: (actions: HomeActions) => ReactNode
}

export interface HomeActions {
  navigate: (url: string) => void
  focusAddress: () => void
}

/** A tab of the browser on this computer. The core lays the web page over the part that stays empty here. */
export function LocalPage({ onPage, renderHome, ...options }: LocalPageProps) {
  const area = useRef<HTMLDivElement>(null)
  const address = useRef<HTMLInputElement>(null)
  const { page, error, go, command, leaveToolbar } = useNativePage(options, area, onPage)
  const [refusal, setRefusal] = useState<string | null>(null)
  const problem = refusal ?? error ?? page.error

  const isEmpty = options.initialUrl === ''
  useEffect(() => {
    // Whoever opens a tab goes on with its address.
    if (isEmpty) address.current?.focus()
  }, [isEmpty])

  const navigate = (text: string) => {
    setRefusal(null)
    go(text)
  }
  const openExternal = (url: string) => {
    setRefusal(null)
    pageBridge
      .openExternal?.(url)
      .catch((reason: unknown) => setRefusal(errorText(reason, 'This page could not be opened.')))
  }
  return (
    <section aria-label="Browser" className="flex min-h-0 flex-1 flex-col">
      <PageToolbar
        page={page}
        address={address}
        onGo={navigate}
        onCommand={(next) => {
          setRefusal(null)
          command(next)
        }}
        onOpenExternal={openExternal}
        onLeave={leaveToolbar}
      />
      <FailureText size="md" className="px-4 pt-2">
        {problem}
      </FailureText>
      <div ref={area} className="mx-2 mt-2 mb-2 min-h-0 flex-1">
        {page.url === '' && (
          <Home render={renderHome} navigate={navigate} focusAddress={() => address.current?.focus()} />
        )}
      </div>
    </section>
  )
}

const Home = ({ render, ...actions }: HomeActions & { render: LocalPageProps['renderHome'] }) => render(actions)
