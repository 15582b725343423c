import { createContext, use, useCallback, useSyncExternalStore } from 'react'

interface StoredImage {
  get(key: string): { readonly url: string } | undefined
  subscribeChanges(listener: () => void, options: { readonly includeInitialState: false }): { unsubscribe(): void }
}

/** The pictures that the workspace's cache keeps of its agents. */
export interface AvatarImages {
  image(agentId: string, digest: string, variant?: string): StoredImage
}

const AvatarImagesContext = createContext<AvatarImages | null>(null)

/** Without it, agents with a picture of their own show their pixel character. */
export const AvatarImagesProvider = AvatarImagesContext.Provider

export function useStoredAvatar(agentId: string, digest: string | null): string | undefined {
  const images = use(AvatarImagesContext)
  const stored = images && digest ? images.image(agentId, digest) : null
  const subscribe = useCallback(
    (listener: () => void) => {
      const subscription = stored?.subscribeChanges(listener, { includeInitialState: false })
      return () => subscription?.unsubscribe()
    },
    [stored],
  )
  return useSyncExternalStore(subscribe, () => stored?.get('image')?.url)
}
