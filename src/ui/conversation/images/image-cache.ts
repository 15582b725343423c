import { isInlineImageType, mediaType } from '#shared/inline-media.ts'

/** A `File` brings its own name. */
export type LoadImage = (signal: AbortSignal) => Promise<Blob>

/** What makes two tiles show the same image: who loads it, and which one of theirs it is. */
export interface ImageResource {
  readonly owner: object
  readonly key: string
}

export interface LoadedImage {
  readonly url: string
  readonly name?: string
}

export interface AcquiredImage {
  readonly image: Promise<LoadedImage>
  release(): void
}

interface Entry {
  readers: number
  readonly loading: AbortController
  readonly image: Promise<LoadedImage>
  file?: Blob
}

/**
 * A picture that comes back gets the address that it had. Under a new one the browser would decode it anew, and keep
 * both. The newest are last.
 */
const addresses = new Map<Blob, { readonly url: string; readers: number }>()
const mostAddresses = 50

function takeAddress(file: Blob): string {
  const address = addresses.get(file) ?? { url: URL.createObjectURL(file), readers: 0 }
  address.readers += 1
  addresses.delete(file)
  addresses.set(file, address)
  return address.url
}

function returnAddress(file: Blob): void {
  addresses.get(file)!.readers -= 1
  for (const [old, { url, readers }] of addresses) {
    if (addresses.size <= mostAddresses) return
    if (readers > 0) continue
    URL.revokeObjectURL(url)
    addresses.delete(old)
  }
}

const entriesByOwner = new WeakMap<object, Map<string, Entry>>()

/** Loads an image once for all its readers. */
export function acquireImage({ owner, key }: ImageResource, load: LoadImage): AcquiredImage {
  const entries = entriesByOwner.get(owner) ?? new Map<string, Entry>()
  entriesByOwner.set(owner, entries)
  const forget = (entry: Entry) => {
    if (entries.get(key) === entry) entries.delete(key)
  }

  const entry = entries.get(key) ?? startEntry(load, forget)
  entries.set(key, entry)
  entry.readers += 1

  let isReleased = false
  return {
    image: entry.image,
    release() {
      if (isReleased) return
      isReleased = true
      entry.readers -= 1
      if (entry.readers > 0) return
      entry.loading.abort()
      if (entry.file) returnAddress(entry.file)
      forget(entry)
    },
  }
}

function startEntry(load: LoadImage, forget: (entry: Entry) => void): Entry {
  const loading = new AbortController()
  const { signal } = loading

  async function run(): Promise<LoadedImage> {
    // On the next turn, so that a tile which is gone by then asks for nothing.
    await Promise.resolve()
    signal.throwIfAborted()
    const file = await load(signal)
    signal.throwIfAborted()
    if (!isInlineImageType(mediaType(file.type))) throw new Error('Unsupported image format')
    const url = takeAddress(file)
    entry.file = file
    return file instanceof File && file.name ? { url, name: file.name } : { url }
  }

  const entry: Entry = { readers: 0, loading, image: run() }
  // A later tile tries again. Every reader hears of the failure itself.
  entry.image.catch(() => forget(entry))
  return entry
}
