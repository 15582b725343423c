import type { LocalAsset } from '#shared/local-agents/records.ts'
import { Refusal } from '../refusal.ts'
import type { AssetStore } from '../storage/assets.ts'

export const unknownConversation = 'This Local conversation is no longer on this computer'

const longestText = 16_000
const mostFiles = 8

export function checkText(text: string): string {
  if (text.length > longestText) throw new Refusal('Use up to 16,000 characters.')
  return text
}

export function checkAttachments(ids: readonly string[], assets: AssetStore): LocalAsset[] {
  if (ids.length > mostFiles) throw new Refusal('Attach up to eight files')
  return ids.map((id) => assets.find(id))
}
