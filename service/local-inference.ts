import { z } from 'zod'
import { type Api, json, organizationPath, readBody, text } from './http.ts'
import type { Service } from './service.ts'

const models = [
  { id: 'quillmar-swift', name: 'Swift' },
  { id: 'quillmar-deep', name: 'Deep' },
]

const wait = (ms: number) => new Promise<void>((resolve) => void setTimeout(resolve, ms))

/** What the person wrote last, in whatever form the conversation was handed over. */
function lastWords(input: readonly unknown[]): string {
  const said = input.findLast((item) => (item as { role?: unknown } | null)?.role === 'user')
  const content = (said as { content?: unknown } | undefined)?.content
  if (typeof content === 'string') return content
  const parts = Array.isArray(content) ? (content as { text?: unknown }[]) : []
  return parts.flatMap((part) => (typeof part.text === 'string' ? [part.text] : [])).join('\n')
}

/** The service's own models for agents that live on the person's computer. */
export function addLocalInferenceRoutes(api: Api, { runs }: Service): void {
  const path = `${organizationPath}/desktop_local_agent`
  api.get(`${path}/models`, () => json({ models }))
  api.post(`${path}/responses`, async (c) => {
    const { input } = await readBody(c, {
      model: z.enum(models.map(({ id }) => id)),
      input: z.array(z.unknown()),
      store: z.literal(false),
      stream: z.literal(true),
      instructions: z.string().optional(),
      tools: z.array(z.unknown()).optional(),
      tool_choice: z.unknown().optional(),
      parallel_tool_calls: z.boolean().optional(),
      max_output_tokens: z.number().optional(),
      prompt_cache_key: text.optional(),
    })
    const reply = `I read this on your own computer: “${lastWords(input).slice(0, 400)}”. What should I do next?`
    const message = { id: 'msg_1', type: 'message', role: 'assistant', status: 'completed' }
    const content = [{ type: 'output_text', text: reply, annotations: [] }]

    async function* events() {
      yield { type: 'response.created', response: { id: 'resp_1', status: 'in_progress' } }
      yield { type: 'response.output_item.added', output_index: 0, item: { ...message, status: 'in_progress' } }
      for (const delta of reply.match(/\S+\s*/g) ?? []) {
        await wait(runs.pace.deltaMs)
        yield { type: 'response.output_text.delta', item_id: message.id, output_index: 0, content_index: 0, delta }
      }
      const item = { ...message, content }
      yield { type: 'response.output_item.done', output_index: 0, item }
      yield { type: 'response.completed', response: { id: 'resp_1', status: 'completed', output: [item] } }
    }

    const encoder = new TextEncoder()
    const pieces = events()
    const stream = new ReadableStream({
      async pull(controller) {
        const { done, value } = await pieces.next()
        if (done) return controller.close()
        controller.enqueue(encoder.encode(`event: ${value.type}\ndata: ${JSON.stringify(value)}\n\n`))
      },
    })
    return new Response(stream, { headers: { 'Content-Type': 'text/event-stream' } })
  })
}
