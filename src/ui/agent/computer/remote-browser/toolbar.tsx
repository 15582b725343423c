import { type MouseEvent, type RefObject, useState } from 'react'
import { Button, IconButton } from '#ui/base/kit/button.tsx'
import { InputBase } from '#ui/base/kit/input.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { Spinner } from '#ui/base/kit/spinner.tsx'
import type { RemoteBrowserClient, RemoteBrowserSnapshot } from './client/snapshot.ts'
import { isExtensionStore } from './extension-store.ts'
import { type ExtensionPins, RemoteExtensionsMenu } from './extensions-menu.tsx'
import { ExpansionButton, type WindowExpansion } from './window-expansion.tsx'

export interface RemoteBrowserToolbarProps {
  client: RemoteBrowserClient
  snapshot: RemoteBrowserSnapshot
  section: RefObject<HTMLElement | null>
  address: RefObject<HTMLInputElement | null>
  active: boolean
  /** There is no page yet. */
  isHome: boolean
  expansion: WindowExpansion
  pins: ExtensionPins
  /** Settles once the page has come, or never will. */
  navigate: (text: string) => Promise<void>
  onOpenDesktop: () => void
  /** Hands the focus to the page. */
  onLeave: () => void
}

interface TypedAddress {
  readonly tab: string | null
  readonly text: string
  /** What it is to replace. Until the new page is there, the old address would jump back into sight. */
  readonly left: string
}

export function RemoteBrowserToolbar({ client, snapshot, address, ...props }: RemoteBrowserToolbarProps) {
  const { status, activeId, url, pageReady } = snapshot
  const [typed, setTyped] = useState<TypedAddress | null>(null)
  const [isTyping, setIsTyping] = useState(false)
  const isReady = status === 'ready'
  // What was typed for one tab does not belong to another, nor to the page that a link has led to.
  const isTyped = typed?.tab === activeId && (isTyping || typed.left === url)
  const text = isTyped ? typed.text : props.isHome ? '' : url

  const order = (work: () => void) => (event: MouseEvent) => {
    work()
    // Whoever walks through the buttons by keyboard stays among them.
    if (event.detail > 0) props.onLeave()
  }
  const travel = (step: -1 | 1) =>
    order(() => {
      setTyped(null)
      client.travel(step)
    })
  const isPage = isReady && pageReady
  return (
    <div className="flex h-9 shrink-0 items-center gap-0.5 px-3">
      <IconButton
        icon={iconRegistry.ArrowLeft}
        label="Back"
        size="compact"
        disabled={!isReady || !snapshot.canBack}
        onClick={travel(-1)}
      />
      <IconButton
        icon={iconRegistry.ArrowRight}
        label="Forward"
        size="compact"
        disabled={!isReady || !snapshot.canForward}
        onClick={travel(1)}
      />
      <IconButton
        icon={snapshot.loading ? <Spinner size="sm" label={null} /> : iconRegistry.RotateCw}
        label="Reload"
        size="compact"
        disabled={!isPage || activeId === null}
        onClick={order(client.reload)}
      />
      <form
        className="mx-1.5 min-w-0 flex-1"
        onSubmit={(event) => {
          event.preventDefault()
          const sent = { tab: activeId, text, left: url }
          setTyped(sent)
          void props.navigate(text).then(() => setTyped((last) => (last === sent ? null : last)))
        }}
      >
        <InputBase
          ref={address}
          aria-label="Browser address"
          placeholder="Enter a URL"
          autoComplete="off"
          spellCheck={false}
          value={text}
          disabled={!isReady || !(pageReady || props.isHome)}
          onFocus={(event) => {
            event.currentTarget.select()
            if (!isTyped) setTyped(null)
            setIsTyping(true)
          }}
          onBlur={() => setIsTyping(false)}
          onChange={(event) => setTyped({ tab: activeId, text: event.currentTarget.value, left: url })}
          onKeyDown={(event) => {
            if (event.key !== 'Escape') return
            event.stopPropagation()
            setTyped(null)
            props.onLeave()
          }}
          className="h-control-md w-full truncate rounded-md bg-surface px-3 text-ui-compact outline-none placeholder:text-fg-subtle focus-visible:ring-2 focus-visible:ring-focus-input"
        />
      </form>
      {isPage && isExtensionStore(url) && (
        <Button
          variant="outline"
          size="compact"
          title="Review Chrome’s install prompt in Full desktop"
          onClick={props.onOpenDesktop}
        >
          Install in Full desktop
        </Button>
      )}
      {props.active && (
        <RemoteExtensionsMenu
          client={client}
          container={props.section}
          pins={props.pins}
          onOpenDesktop={pageReady ? props.onOpenDesktop : undefined}
        />
      )}
      <ExpansionButton expansion={props.expansion} />
    </div>
  )
}
