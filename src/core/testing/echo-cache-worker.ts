import { parentPort, threadId } from 'node:worker_threads'

const port = parentPort!

port.on('message', ({ id, request }: { id: number; request: unknown }) => {
  if (request === null) {
    port.postMessage({ id })
    port.close()
  } else if (request === 'die') {
    process.exit(7)
  } else if (request === 'fail') {
    port.postMessage({ id, error: new Error('No such row') })
  } else if (request === 'loop') {
    for (;;);
  } else if (request === 'hang') {
    // Answered by nobody.
  } else {
    setTimeout(() => port.postMessage({ id, value: { request, threadId } }), 20)
  }
})
