import { readFileSync } from 'node:fs'
import type { LibraryFile } from '../../workspace.ts'
import { minutesAgo } from './card.ts'

const file = (id: string, name: string, type: string): LibraryFile => ({
  id,
  name,
  type,
  bytes: readFileSync(new URL(`../assets/${name}`, import.meta.url)),
  createdAt: minutesAgo(30),
})

/** What the cards show as proof. */
export const cardLibrary = (): LibraryFile[] => [
  file('file_lighthouse_phone', 'phone.png', 'image/png'),
  file('file_lighthouse_recording', 'phone-waits.webm', 'video/webm'),
]
