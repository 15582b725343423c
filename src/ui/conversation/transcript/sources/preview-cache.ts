import { fetchPreviewQueued, type FetchSourcePreview, type SourcePreview } from './preview-queue.ts'

interface Entry {
  readonly preview: Promise<SourcePreview>
  readonly run: AbortController
  readers: number
  settledAt: number | null
}

export interface PreviewReader {
  readonly preview: Promise<SourcePreview>
  release(): void
}

/** Previews by address. What nobody waits for any more is given up. */
export interface PreviewCache {
  read(address: string): PreviewReader
}

const lifetimeMs = 60_000
const maxEntries = 128

export function createPreviewCache(fetch: FetchSourcePreview, now: () => number = Date.now): PreviewCache {
  const entries = new Map<string, Entry>()

  const drop = (address: string, entry: Entry) => {
    if (entries.get(address) === entry) entries.delete(address)
  }

  const load = (address: string): Entry => {
    const run = new AbortController()
    const entry: Entry = {
      run,
      preview: fetchPreviewQueued(fetch, address, run.signal),
      readers: 0,
      settledAt: null,
    }
    entry.preview.then(
      () => {
        entry.settledAt = now()
      },
      () => drop(address, entry),
    )
    entries.set(address, entry)
    return entry
  }

  const forgetOldest = () => {
    for (const [address, entry] of entries) {
      if (entries.size <= maxEntries) return
      if (entry.settledAt !== null && entry.readers === 0) entries.delete(address)
    }
  }

  return {
    read(address) {
      const known = entries.get(address)
      const isFresh = known && (known.settledAt === null || now() - known.settledAt < lifetimeMs)
      const entry = isFresh ? known : load(address)
      entry.readers++
      forgetOldest()
      let isReleased = false
      return {
        preview: entry.preview,
        release() {
          if (isReleased) return
          isReleased = true
          entry.readers--
          if (entry.readers > 0 || entry.settledAt !== null) return
          drop(address, entry)
          entry.run.abort()
        },
      }
    },
  }
}
