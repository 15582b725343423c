import { type ReactNode, type Ref, useLayoutEffect, useRef, useSyncExternalStore } from 'react'
import { IconButton } from '#ui/base/kit/button.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { focusOutlineInside } from '#ui/base/kit/core/states.ts'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import type { FollowEnd } from './follow-end.ts'
import { keepReadingPlace } from './keep-reading-place.ts'
import { attachScrollBar } from './scroll-bar.ts'

export interface MessageScrollerProps {
  label: string
  followEnd: FollowEnd
  /** Fades what passes under the header of the screen. */
  topFade: boolean
  viewportRef: Ref<HTMLDivElement>
  className?: string
  children: ReactNode
}

/** Lets what lies beside the scroller know whether some of it lies above the view. */
function tellOverflow(container: HTMLElement): () => void {
  const tell = () => container.parentElement?.toggleAttribute('data-overflow-y-start', container.scrollTop > 0)
  container.addEventListener('scroll', tell, { passive: true })
  tell()
  return () => container.removeEventListener('scroll', tell)
}

/** The scrolling column of a conversation. Its bar is drawn by itself: the kit's measures and renders at each scroll. */
export function MessageScroller({ label, followEnd, topFade, viewportRef, className, children }: MessageScrollerProps) {
  const column = useRef<HTMLDivElement>(null)
  const bar = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const container = column.current?.closest<HTMLElement>('[data-slot=scroll-area-viewport]')
    if (!container || !column.current || !bar.current) return undefined
    const ends = [
      followEnd.attach(container, column.current),
      attachScrollBar(container, bar.current),
      tellOverflow(container),
      keepReadingPlace(container, followEnd.getSnapshot),
    ]
    return () => ends.forEach((end) => end())
  }, [followEnd])
  return (
    <div
      data-top-fade={topFade || undefined}
      className="agent-transcript-scroller peer/scroller relative flex size-full min-h-0 min-w-0 flex-col overflow-hidden"
    >
      <div
        data-slot="scroll-area-viewport"
        ref={viewportRef}
        role="region"
        aria-label={label}
        tabIndex={0}
        // What the keyboard reaches comes to stand clear of the fades and the working line.
        style={{ scrollPaddingBlock: `${topFade ? '5rem' : '1rem'} 4rem` }}
        className={mergeClassNames(
          'min-h-0 flex-auto [scrollbar-width:none] overflow-x-hidden overflow-y-scroll overscroll-contain',
          focusOutlineInside,
        )}
      >
        {/* Nothing that is too wide can move the view aside. */}
        <div role="presentation" className="flex min-h-full flex-col overflow-clip">
          <div
            ref={column}
            className={mergeClassNames('flex grow flex-col justify-end will-change-transform', className)}
          >
            {children}
          </div>
        </div>
      </div>
      <div
        ref={bar}
        data-slot="scroll-area-scrollbar"
        className="invisible absolute inset-y-0 end-0 z-10 w-2 touch-none p-0.5 opacity-0 transition-opacity duration-150 ease-standard select-none motion-reduce:transition-none data-needed:visible data-shown:opacity-100"
      >
        <div
          data-slot="scroll-area-thumb"
          className="rounded-full bg-line-strong transition-colors duration-hover ease-ui-out hover:bg-fg-subtle active:bg-fg-subtle motion-reduce:transition-none"
        />
      </div>
    </div>
  )
}

export function ScrollToEndButton({ followEnd, className }: { followEnd: FollowEnd; className?: string }) {
  const isFollowing = useSyncExternalStore(followEnd.subscribe, followEnd.getSnapshot)
  return (
    <IconButton
      icon={iconRegistry.ArrowDown}
      label="Scroll to end"
      variant="floating"
      shape="circle"
      inert={isFollowing}
      className={mergeClassNames(
        'absolute inset-x-0 mx-auto bg-raised shadow-menu transition-[opacity,scale] duration-move ease-ui-out motion-reduce:transition-none',
        isFollowing && 'scale-90 opacity-0',
        className,
      )}
      // It goes away with the click, and the focus would go with it.
      onMouseDown={(event) => event.preventDefault()}
      onClick={() => followEnd.follow()}
    />
  )
}

/** Tells the element around a footer how high the footer is, so that the column can end above it. */
export function observeFooterHeight(footer: HTMLElement | null): (() => void) | undefined {
  const parent = footer?.parentElement
  if (!footer || !parent) return undefined
  const property = '--agents-transcript-footer-height'
  const publish = () => parent.style.setProperty(property, `${footer.offsetHeight}px`)
  const observer = new ResizeObserver(publish)
  publish()
  observer.observe(footer)
  return () => {
    observer.disconnect()
    parent.style.removeProperty(property)
  }
}
