import { inlineImageMaxBytes, type InlineImageType } from '../inline-media.ts'

const typesByEnding: Readonly<Record<string, InlineImageType>> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  avif: 'image/avif',
}

/** By the name alone; undefined for what cannot be shown as a picture. */
export function previewImageType(name: string, size: number): InlineImageType | undefined {
  const ending = name.slice(name.lastIndexOf('.') + 1).toLowerCase()
  const isSized = size >= 1 && size <= inlineImageMaxBytes
  return isSized && name.includes('.') && Object.hasOwn(typesByEnding, ending) ? typesByEnding[ending] : undefined
}
