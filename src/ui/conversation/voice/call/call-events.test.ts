import { expect, test } from 'vitest'
import { type CallPhase, voiceCallEvents } from './call-events.ts'

function openLine(ask: () => Promise<string>) {
  const sent: string[] = []
  const phases: CallPhase[] = []
  const errors: string[] = []
  const call = voiceCallEvents({
    signal: new AbortController().signal,
    send: (event) => void sent.push((event as { type: string }).type),
    ask,
    onPhase: (phase) => void phases.push(phase),
    onCaption: () => undefined,
    onError: (text) => void errors.push(text),
  })
  const receive = (...types: string[]) => types.forEach((type) => call.receive({ type }))
  const askAgent = (message: string) =>
    call.receive({
      type: 'response.done',
      response: {
        status: 'completed',
        output: [{ type: 'function_call', name: 'ask_agent', call_id: '1', arguments: JSON.stringify({ message }) }],
      },
    })
  return { sent, phases, errors, receive, askAgent }
}

test('the agent’s answer waits until nobody speaks and no response is under way', async () => {
  const answer = Promise.withResolvers<string>()
  const { sent, phases, receive, askAgent } = openLine(() => answer.promise)
  receive('response.created')
  askAgent('Refunds?')
  expect(phases.at(-1)).toBe('thinking')
  receive('input_audio_buffer.speech_started')
  answer.resolve('€14,300')
  await expect.poll(() => sent).toEqual(['conversation.item.create'])
  receive('input_audio_buffer.speech_stopped', 'response.created', 'response.output_audio_transcript.delta')
  expect(sent).toHaveLength(1)
  receive('response.done')
  expect(sent).toEqual(['conversation.item.create', 'response.create'])
  receive('response.created', 'response.done')
  expect(sent).toHaveLength(2)
  expect(phases.at(-1)).toBe('listening')
})

test('a question that fails is told as unknown, and does not end the call', async () => {
  const { sent, errors, askAgent } = openLine(() => Promise.reject(new Error('The line was cut')))
  askAgent('Refunds?')
  await expect.poll(() => sent).toEqual(['conversation.item.create', 'response.create'])
  expect(errors).toEqual([])
})
