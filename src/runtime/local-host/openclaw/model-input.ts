import { readFile } from 'node:fs/promises'
import { splitLocalAgentMentions } from '#shared/local-agents/mentions.ts'
import type { LocalAsset, LocalImportedMessage } from '#shared/local-agents/records.ts'
import type { AnsweredTurn, StoredTurn } from '../storage/turns.ts'
import { pictureType } from '../turns/pictures.ts'

type Part =
  | { readonly type: 'input_text'; readonly text: string }
  | { readonly type: 'input_image'; readonly image_url: string }

export interface InputMessage {
  readonly role: 'user' | 'assistant'
  readonly content: string | readonly Part[]
}

/** How much a model is given to read. */
export interface InputRoom {
  /** In letters, for what was said before. */
  readonly earlierText: number
  /** In bytes; none for a model that cannot see. */
  readonly pictures: number
}

export const pictureBytes = (assets: readonly LocalAsset[]): number =>
  assets.reduce((sum, asset) => sum + (pictureType(asset) ? asset.bytes : 0), 0)

const longestFile = 100_000

/** The text of a file, or undefined when it holds none. */
async function readText(path: string): Promise<string | undefined> {
  try {
    const content = new TextDecoder('utf-8', { fatal: true }).decode(await readFile(path))
    return content.includes('\0') ? undefined : content
  } catch {
    return undefined
  }
}

export async function buildModelInput(
  turn: StoredTurn,
  earlier: Iterable<AnsweredTurn>,
  imported: readonly LocalImportedMessage[],
  { earlierText, pictures }: InputRoom,
  pathOf: (asset: LocalAsset) => string,
): Promise<{ readonly input: readonly InputMessage[]; readonly earlierLength: number }> {
  let picturesLeft = pictures

  async function partOf(asset: LocalAsset): Promise<Part> {
    const type = pictureType(asset)
    if (type && asset.bytes <= picturesLeft) {
      const content = await readFile(pathOf(asset)).catch(() => null)
      if (content) {
        picturesLeft -= content.length
        return { type: 'input_image', image_url: `data:${type};base64,${content.toString('base64')}` }
      }
    }
    const content = type || asset.bytes > longestFile ? undefined : await readText(pathOf(asset))
    const said = content === undefined ? 'Its content is not shown to you.' : `\n${content}`
    return { type: 'input_text', text: `Attached file "${asset.name}". ${said}` }
  }

  async function question({ text, attachments }: StoredTurn): Promise<InputMessage> {
    const { message } = splitLocalAgentMentions(text)
    if (attachments.length === 0) return { role: 'user', content: message }
    const parts: Part[] = message ? [{ type: 'input_text', text: message }] : []
    for (const asset of attachments) parts.push(await partOf(asset))
    return { role: 'user', content: parts }
  }

  const lengthOf = ({ content }: InputMessage) =>
    typeof content === 'string'
      ? content.length
      : content.reduce((sum, part) => sum + (part.type === 'input_text' ? part.text.length : 0), 0)

  /** The newest first: what no longer fits is the beginning of the conversation. */
  const messages = [await question(turn)]
  let earlierLength = 0
  function takeWhole(exchange: readonly InputMessage[]): boolean {
    const length = exchange.reduce((sum, message) => sum + lengthOf(message), 0)
    if (earlierLength + length > earlierText) return false
    earlierLength += length
    messages.push(...exchange)
    return true
  }

  for (const said of earlier) {
    const answer: InputMessage[] = said.reply ? [{ role: 'assistant', content: said.reply }] : []
    if (!takeWhole([...answer, await question(said)])) return { input: messages.toReversed(), earlierLength }
  }
  for (const { role, text } of imported.toReversed()) {
    if (!takeWhole([{ role: role === 'assistant' ? 'assistant' : 'user', content: text }])) break
  }
  return { input: messages.toReversed(), earlierLength }
}
