const largestAnswer = 64 * 1024 * 1024

/** What stands at the end of each event. */
const eventEnds = ['\n\n', '\r\n\r\n']

/** A server that never ends its answer would fill the memory, and end the work of all agents. */
export function limited(response: Response): Response {
  const isStream = response.headers.get('content-type')?.startsWith('text/event-stream') ?? false
  let left = largestAnswer
  const limit = new TransformStream<Uint8Array, Uint8Array>({
    transform(chunk, controller) {
      // The older protocol sends all answers through one stream, for as long as the connection stands.
      if (isStream && eventEnds.some((end) => Buffer.from(chunk).includes(end))) left = largestAnswer
      left -= chunk.length
      if (left < 0) controller.error(new Error('The answer of the server is too large'))
      else controller.enqueue(chunk)
    },
  })
  return response.body ? new Response(response.body.pipeThrough(limit), response) : response
}
