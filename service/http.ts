import type { HttpBindings } from '@hono/node-server'
import type { Context, Hono } from 'hono'
import { z } from 'zod'

export type Env = { Bindings: Partial<HttpBindings>; Variables: { token: string } }
export type Api = Hono<Env>
export type Call = Context<Env>

export const organizationPath = '/api/v1/organizations/:organization'
export const agentPath = `${organizationPath}/agents/:agent`
export const orletPath = `${agentPath}/orlet`

/** An answer that is not a success, thrown from wherever it becomes clear. */
export class Refusal extends Error {
  readonly status: number
  readonly body: Readonly<Record<string, unknown>>

  constructor(status: number, error: string, more: Readonly<Record<string, unknown>> = {}) {
    super(error)
    this.status = status
    this.body = { error, ...more }
  }
}

export function json(value: unknown, status = 200): Response {
  return Response.json(value, { status })
}

export function done(): Response {
  return new Response(null, { status: 204 })
}

export function checked<T>(schema: z.ZodType<T>, value: unknown): T {
  const result = schema.safeParse(value)
  if (result.success) return result.data
  const errors: Record<string, string[]> = {}
  for (const { path, message } of result.error.issues) (errors[path.join('.') || 'request'] ??= []).push(message)
  throw new Refusal(422, 'The request is malformed.', { errors })
}

export async function readBody<T extends z.ZodRawShape>(c: Call, members: T): Promise<z.infer<z.ZodObject<T>>> {
  const text = await c.req.text()
  let value: unknown
  try {
    value = text === '' ? {} : JSON.parse(text)
  } catch {
    throw new Refusal(422, 'The body is not JSON.')
  }
  return checked(z.strictObject(members), value) as z.infer<z.ZodObject<T>>
}

/** Every value is a text, or a list for a name that ends in `[]`. An unknown name is refused. */
export function readQuery<T extends z.ZodRawShape>(c: Call, members: T): z.infer<z.ZodObject<T>> {
  const values = Object.entries(c.req.queries()).map(([name, list]) => [name, name.endsWith('[]') ? list : list?.[0]])
  return checked(z.strictObject(members), Object.fromEntries(values)) as z.infer<z.ZodObject<T>>
}

export const text = z.string()
export const optionalText = z.string().optional()

export function idempotencyKey(c: Call): string {
  const key = c.req.header('Idempotency-Key')
  if (!key) throw new Refusal(422, 'The request needs an Idempotency-Key.')
  return key
}

/** Part of a list, with the cursor of the part after it. */
export function pageOf<T>(
  items: readonly T[],
  cursor: string | undefined,
  size: number,
): { items: T[]; next: string | null } {
  const start = cursor === undefined ? 0 : Number(cursor)
  if (!Number.isInteger(start) || start < 0) throw new Refusal(422, 'The cursor is unknown.')
  const end = start + size
  return { items: items.slice(start, end), next: end < items.length ? String(end) : null }
}
