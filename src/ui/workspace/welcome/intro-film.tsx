import { useEffect, useRef, useState, useSyncExternalStore } from 'react'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { welcomeLayoutStyles, welcomeMotionStyles } from '#ui/base/common/welcome-styles.ts'
import { productPictureUrl } from '#ui/base/kit/assets.ts'
import { IconButton } from '#ui/base/kit/button.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { useMountEffect } from '#ui/base/kit/core/use-mount-effect.ts'
import { Icon } from '#ui/base/kit/icon.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'

export interface Film {
  readonly src: string
  readonly poster: string
}

export function IntroFilm({ film }: { film: Film }) {
  const { isWanted, setIsWanted } = useWish()
  const isVisible = useWindowVisible()
  const [isBroken, setIsBroken] = useState(false)
  const video = useRef<HTMLVideoElement>(null)
  const isPlaying = isWanted && isVisible

  useEffect(() => {
    if (!isPlaying) return video.current?.pause()
    video.current?.play().catch((error: unknown) => {
      const isInterrupted = error instanceof DOMException && error.name === 'AbortError'
      if (!isInterrupted) setIsWanted(false)
    })
  }, [isPlaying, setIsWanted])

  return (
    <section aria-label="Quillmar introduction" data-playing={isPlaying} className={welcomeLayoutStyles.panel}>
      {isBroken ? (
        <>
          <span aria-hidden className={`${welcomeLayoutStyles.orbit} w-[73%]`} />
          <span aria-hidden className={`${welcomeLayoutStyles.orbit} w-[117%]`} />
          <span aria-hidden className={mergeClassNames(dot, welcomeMotionStyles.firstDot, 'top-[24%] left-[14%]')} />
          <span
            aria-hidden
            className={mergeClassNames(dot, welcomeMotionStyles.secondDot, 'right-[14%] bottom-[18%]')}
          />
        </>
      ) : (
        // The film shows orbits of its own, on the panel's colour: a mask at its edges would cost more than the film.
        <video
          ref={video}
          src={film.src}
          poster={film.poster}
          muted
          loop
          playsInline
          autoPlay={isPlaying}
          preload={isPlaying ? 'auto' : 'none'}
          tabIndex={-1}
          aria-hidden
          onError={() => setIsBroken(true)}
          className="pointer-events-none absolute top-1/2 left-[56%] aspect-square w-[140%] max-w-none -translate-1/2"
        />
      )}
      {/* What floats by fades out before it gets behind the words. */}
      <span
        aria-hidden
        className="absolute bottom-8 left-10 h-10 w-32 rounded-full bg-bg shadow-[0_0_16px_12px_var(--color-bg)]"
      />
      <img
        src={productPictureUrl}
        alt=""
        draggable={false}
        className={mergeClassNames(
          welcomeLayoutStyles.artwork,
          welcomeMotionStyles.artwork,
          'rounded-popup-panel shadow-[0_0_0_1px_var(--color-fg),0_32px_64px_-24px_--alpha(var(--color-fg)/45%)]',
        )}
      />
      <div className="absolute inset-x-8 bottom-8 flex items-end justify-between ps-2 font-medium">
        <p>
          A little space.
          <br />
          <span className="text-fg-muted">A lot of possibility.</span>
        </p>
        <IconButton
          icon={<Icon icon={isWanted ? iconRegistry.Pause : iconRegistry.Play} className="*:fill-current" />}
          label={isWanted ? 'Pause introduction' : 'Play introduction'}
          variant="ink"
          size="compact-lg"
          shape="circle"
          onClick={() => setIsWanted(!isWanted)}
        />
      </div>
    </section>
  )
}

const dot = 'absolute size-3 rounded-full bg-fg'

/** Whether the person wants to see the film: not when the system asks for less motion, until they press Play. */
function useWish() {
  const [calm] = useState(() => matchMedia('(prefers-reduced-motion: reduce)'))
  const [isWanted, setIsWanted] = useState(!calm.matches)
  useMountEffect(() => {
    const follow = () => calm.matches && setIsWanted(false)
    calm.addEventListener('change', follow)
    return () => calm.removeEventListener('change', follow)
  })
  return { isWanted, setIsWanted }
}

const onPageVisibility = (listener: () => void) => {
  document.addEventListener('visibilitychange', listener)
  return () => document.removeEventListener('visibilitychange', listener)
}

function useWindowVisible(): boolean {
  const isPageVisible = useSyncExternalStore(onPageVisibility, () => !document.hidden)
  // The core tells as soon as it is asked.
  const [isWindowVisible, setIsWindowVisible] = useState(!pageBridge.onWindowVisibility)
  useMountEffect(() => pageBridge.onWindowVisibility?.(setIsWindowVisible))
  return isPageVisible && isWindowVisible
}
