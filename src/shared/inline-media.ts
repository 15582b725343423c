/** Which library files may be shown inside a conversation, and how they are asked for. */
export const inlineImageTypes = ['image/png', 'image/jpeg', 'image/webp', 'image/gif', 'image/avif'] as const
export type InlineImageType = (typeof inlineImageTypes)[number]

export const inlineImageAccept = inlineImageTypes.join(', ')
export const videoAccept = 'video/*'
export const inlineImageMaxBytes = 8 * 1024 * 1024

export function isInlineImageType(type: unknown): type is InlineImageType {
  return inlineImageTypes.some((known) => known === type)
}

export function mediaType(contentType: string | null | undefined): string {
  return (contentType ?? '').split(';', 1)[0]!.trim().toLowerCase()
}

interface HeaderReader {
  get(name: string): string | null
}

export function isNotInlineImage(headers: HeaderReader): boolean {
  return (
    !isInlineImageType(mediaType(headers.get('content-type'))) ||
    Number(headers.get('content-length')) > inlineImageMaxBytes
  )
}

export function isNotVideo(headers: HeaderReader): boolean {
  return !mediaType(headers.get('content-type')).startsWith('video/')
}
