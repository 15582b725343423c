import { isBlank, isObject } from '#shared/checks.ts'

export type CallPhase = 'connecting' | 'listening' | 'thinking' | 'speaking' | 'ended'

export interface CallEventOptions {
  readonly signal: AbortSignal
  readonly send: (event: object) => void
  /** Asks the agent; the answer is for the voice model. */
  readonly ask: (message: string, signal: AbortSignal) => Promise<string>
  readonly onPhase: (phase: CallPhase) => void
  readonly onCaption: (text: string) => void
  readonly onError: (text: string) => void
}

export const connectionFailed = 'The voice connection failed. Start a new call to reconnect.'

const greeting =
  'Briefly greet the caller and ask what they would like to work on. Do not invent any previous conversation or work.'

const unknownOutcome = JSON.stringify({
  status: 'unknown',
  response:
    'The request or its result could not be confirmed. Ask the user to check the chat. Do not claim it succeeded and do not automatically retry it.',
})

const longestCaption = 2000
const longestMessage = 20_000

function messageOf(name: unknown, args: unknown): string {
  const value: unknown = JSON.parse(String(args))
  const message = isObject(value) ? value.message : null
  if (name !== 'ask_agent' || typeof message !== 'string' || isBlank(message) || message.length > longestMessage) {
    throw new Error('The voice model asked for something else.')
  }
  return message
}

/** What is said between the caller, the voice model and the agent, once the line stands. */
export function voiceCallEvents({ signal, send, ask, onPhase, onCaption, onError }: CallEventOptions) {
  const handledCalls = new Set<string>()
  let isResponding = false
  let isAudible = false
  let isCallerSpeaking = false
  let hasCallerSpoken = false
  let hasResult = false
  let openCalls = 0
  let caption = ''

  /** Counts as under way from the asking on: a second response beside it would be refused. */
  function respond(response: object): void {
    isResponding = true
    send({ type: 'response.create', response })
  }

  function settle(): void {
    if (hasResult && !isResponding && !isCallerSpeaking && !hasCallerSpoken) {
      hasResult = false
      respond({ tool_choice: 'none' })
    }
    onPhase(isAudible ? 'speaking' : isResponding || openCalls > 0 ? 'thinking' : 'listening')
  }

  async function handleToolCall({ call_id: id, name, arguments: args }: Record<string, unknown>): Promise<void> {
    if (typeof id !== 'string' || handledCalls.has(id)) return
    handledCalls.add(id)
    openCalls++
    let output = unknownOutcome
    try {
      output = await ask(messageOf(name, args), signal)
    } catch {
      // The model says that nobody knows what became of it.
    }
    openCalls--
    if (signal.aborted) return
    send({ type: 'conversation.item.create', item: { type: 'function_call_output', call_id: id, output } })
    hasResult = true
    settle()
  }

  function endResponse(response: unknown): void {
    isResponding = false
    const { status, output } = isObject(response) ? response : {}
    if (status === 'failed') return onError(connectionFailed)
    if (status !== 'completed' || !Array.isArray(output)) return
    for (const item of output) if (isObject(item) && item.type === 'function_call') void handleToolCall(item)
  }

  const handlers: Readonly<Record<string, (event: Record<string, unknown>) => void>> = {
    'input_audio_buffer.speech_started'() {
      isCallerSpeaking = true
      hasCallerSpoken = true
      isAudible = false
      caption = ''
      onCaption('Listening…')
    },
    'input_audio_buffer.speech_stopped'() {
      isCallerSpeaking = false
    },
    'conversation.item.input_audio_transcription.completed'({ transcript }) {
      if (typeof transcript === 'string' && !isBlank(transcript)) onCaption(`You: ${transcript.trim()}`)
    },
    'response.created'() {
      isResponding = true
      if (!isCallerSpeaking) hasCallerSpoken = false
      caption = ''
    },
    'output_audio_buffer.started'() {
      isAudible = true
    },
    'output_audio_buffer.stopped'() {
      isAudible = false
    },
    'output_audio_buffer.cleared'() {
      isAudible = false
    },
    'response.output_audio_transcript.delta'({ delta }) {
      if (typeof delta !== 'string') return
      caption = (caption + delta).slice(-longestCaption)
      onCaption(caption)
    },
    'response.done'({ response }) {
      endResponse(response)
    },
    error({ error }) {
      const code = isObject(error) ? error.code : null
      if (code !== 'response_cancel_not_active') onError(connectionFailed)
    },
  }

  return {
    start: () => respond({ tool_choice: 'none', instructions: greeting }),
    interrupt() {
      if (isResponding) send({ type: 'response.cancel' })
      send({ type: 'output_audio_buffer.clear' })
    },
    receive(event: Record<string, unknown>) {
      const { type } = event
      if (typeof type === 'string' && Object.hasOwn(handlers, type)) handlers[type]!(event)
      if (!signal.aborted) settle()
    },
  }
}
