import { type RefObject, useRef, useState } from 'react'
import { nearView } from '#ui/base/common/near-view.ts'
import { useMountEffect } from '#ui/base/kit/core/use-mount-effect.ts'
import { acquireImage, type ImageResource, type LoadImage } from './image-cache.ts'

export interface ShownImage {
  readonly url: string
  readonly name: string
}

export interface LazyImage<Tile extends HTMLElement> {
  /** The element whose approach to the visible area starts the loading. */
  readonly tileRef: RefObject<Tile | null>
  readonly image: ShownImage | null
  readonly hasFailed: boolean
  /** For an image that arrived and can't be decoded. */
  fail(): void
}

/** What to load is settled when the tile appears. Another image needs another tile. */
export function useLazyImage<Tile extends HTMLElement = HTMLElement>(
  load: LoadImage,
  name: string,
  resource?: ImageResource,
): LazyImage<Tile> {
  const tileRef = useRef<Tile>(null)
  const [image, setImage] = useState<ShownImage | null>(null)
  const [hasFailed, setHasFailed] = useState(false)

  useMountEffect(() => {
    const tile = tileRef.current
    if (!tile) return
    let isGone = false
    let release = () => {}
    const observer = new IntersectionObserver((entries) => {
      if (!entries.some(({ isIntersecting }) => isIntersecting)) return
      observer.disconnect()
      const acquired = acquireImage(resource ?? { owner: load, key: 'image' }, load)
      release = acquired.release
      acquired.image.then(
        (loaded) => {
          if (!isGone) setImage({ url: loaded.url, name: loaded.name ?? name })
        },
        () => {
          if (!isGone) setHasFailed(true)
        },
      )
    }, nearView)
    observer.observe(tile)
    return () => {
      isGone = true
      observer.disconnect()
      release()
    }
  })

  return { tileRef, image, hasFailed, fail: () => setHasFailed(true) }
}
