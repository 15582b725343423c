import { normalizeWebUrl } from '#shared/web-address.ts'

/** What an agent reads: a stable code, and one sentence that tells it what to do next. */
export type BrowserToolResult =
  | { readonly ok: true; readonly result: object }
  | { readonly ok: false; readonly code: string; readonly error: string }

export const browserToolError = (code: string, error: string): BrowserToolResult => ({ ok: false, code, error })

/** Thrown from wherever it becomes clear that the agent cannot have what it asked for. */
export class ToolRefusal extends Error {
  readonly code: string

  constructor(code: string, message: string) {
    super(message)
    this.code = code
  }
}

const messageLimit = 300

/** Runs one command. What goes wrong is an answer too; a failure without a text says `otherwise`. */
export async function toolResultOf(run: () => Promise<object>, otherwise: string): Promise<BrowserToolResult> {
  try {
    return { ok: true, result: await run() }
  } catch (error) {
    const message = error instanceof Error ? error.message : ''
    if (error instanceof ToolRefusal) return browserToolError(error.code, message)
    return browserToolError('browser_error', message.slice(0, messageLimit) || otherwise)
  }
}

const addressLimit = 2048

export function parseToolUrl(value: unknown): string | null {
  return typeof value === 'string' && value.length <= addressLimit ? normalizeWebUrl(value) : null
}

export function checkedToolUrl(value: unknown): string {
  const url = parseToolUrl(value)
  if (url === null) throw new ToolRefusal('invalid_url', 'Only http and https pages can be opened.')
  return url
}

export const unsupportedCommand = () =>
  new ToolRefusal('unsupported', 'This version of Quillmar Desktop cannot do that. Update the app.')

export const debuggingPage = () =>
  new ToolRefusal('invalid_url', 'That is the browser’s own remote debugging, which agents may not open.')
