import { count, httpsUrl, inferenceList, text, timestamp, z } from '../../schema.ts'

export const cardStatus = z.enum(['ok', 'empty', 'error', 'partial', 'stale'])

export const problemMembers = {
  title: text(200),
  detail: text(1000),
  tool_message: text(1000).optional(),
  action: text(200).optional(),
}

export const truncationMembers = {
  shown: count,
  total: count.nullable(),
  noun: text(60),
  reason: text(300),
  action: text(60).optional(),
}

/** The members that a card's frame draws, whatever the kind of the card. */
export const cardHead = {
  source: z.strictObject({
    tool: text(60),
    path: text(200).optional(),
    url: httpsUrl,
    read_at: timestamp,
    tool_call_id: text(256).optional(),
  }),
  heading: text(200),
  subheading: text(300).optional(),
  status: cardStatus.optional(),
  problem: z.strictObject(problemMembers).optional(),
  inference: inferenceList.optional(),
  truncation: z.strictObject(truncationMembers).optional(),
  footnote: text(300).optional(),
}

const headSchema = z.object(cardHead)
export type CardSpec = z.infer<typeof headSchema> & { kind: string }

type CardStatus = Pick<CardSpec, 'status'>

/** A card without data is right only when it says why there is none. */
export function hasCardContent(spec: CardStatus, hasContent: boolean): boolean {
  return hasContent || spec.status === 'empty' || spec.status === 'error'
}

export function explainsError(spec: Pick<CardSpec, 'status' | 'problem'>): boolean {
  return spec.status !== 'error' || spec.problem !== undefined
}
