import { extname } from 'node:path'
import type { LocalAsset } from '#shared/local-agents/records.ts'

const pictureTypes: Readonly<Record<string, string>> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
}

/** Undefined for a file that models cannot look at. */
export const pictureType = ({ name }: LocalAsset) => pictureTypes[extname(name).toLowerCase()]
