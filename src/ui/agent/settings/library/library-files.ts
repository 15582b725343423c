import { isInlineImageType } from '#shared/inline-media.ts'
import { formatClock, formatDay } from '#ui/base/common/times.ts'
import type { LibraryFile } from '#ui/state/api/records.ts'

export type PreviewKind = 'image' | 'audio' | 'video'

const videoTypes = ['video/mp4', 'video/webm', 'video/ogg']

/** Null: the file can only be downloaded. */
export function previewKind({ content_type: type }: LibraryFile): PreviewKind | null {
  if (isInlineImageType(type)) return 'image'
  if (type.startsWith('audio/')) return 'audio'
  return videoTypes.includes(type) ? 'video' : null
}

const startOfDay = (time: Date) => new Date(time).setHours(0, 0, 0, 0)

export function dayGroup(createdAt: string, now = new Date()): 'Today' | 'This week' | 'Earlier' {
  const days = Math.round((startOfDay(now) - startOfDay(new Date(createdAt))) / 86_400_000)
  if (days <= 0) return 'Today'
  return days < 7 ? 'This week' : 'Earlier'
}

export function formatFileSize(bytes: number): string {
  const isLarge = bytes >= 999_500
  return `${Math.max(1, Math.round(bytes / (isLarge ? 1_000_000 : 1000)))} ${isLarge ? 'MB' : 'KB'}`
}

function fileKind({ filename, content_type }: LibraryFile): string {
  const ending = filename.includes('.') ? filename.slice(filename.lastIndexOf('.') + 1) : ''
  return (ending || content_type.split('/').at(-1) || 'file').toUpperCase()
}

/** Kind, size and time, for the second line. */
export function fileDetail(file: LibraryFile): string {
  const format = dayGroup(file.created_at) === 'Today' ? formatClock : formatDay
  return [fileKind(file), formatFileSize(file.byte_size), format(file.created_at)].filter(Boolean).join(' · ')
}

const maxEntries = 4
const maxBytes = 8_388_608
const lifeMs = 5000

/** Keeps the last previews for some seconds, for who looks from one to the next and back. */
export function createLibraryBlobCache(now: () => number = Date.now) {
  const entries = new Map<string, { readonly blob: Blob; readonly until: number }>()
  const keyOf = ({ id, checksum_sha256, content_type, byte_size }: LibraryFile) =>
    JSON.stringify([id, checksum_sha256, content_type, byte_size])
  const total = () => [...entries.values()].reduce((sum, { blob }) => sum + blob.size, 0)
  return {
    get(file: LibraryFile): Blob | undefined {
      const key = keyOf(file)
      const entry = entries.get(key)
      entries.delete(key)
      if (!entry || entry.until <= now()) return undefined
      entries.set(key, entry)
      return entry.blob
    },
    put(file: LibraryFile, blob: Blob): void {
      if (!file.checksum_sha256 || blob.size > maxBytes) return
      entries.set(keyOf(file), { blob, until: now() + lifeMs })
      while (entries.size > maxEntries || total() > maxBytes) entries.delete(entries.keys().next().value!)
    },
    clear: () => entries.clear(),
  }
}
