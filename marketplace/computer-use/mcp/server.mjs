/*
 * Passes what an agent wants on the person's screen to the application, which alone touches it and asks them. It speaks the
 * model context protocol on one side: each message is a line of JSON. The other side is a private socket.
 */
import { connect } from 'node:net'
import { createInterface } from 'node:readline'

const { RIDAVUZ_CU_APP_SOCKET: socket, RIDAVUZ_CU_BRIDGE_TOKEN: key } = process.env

/** The application may just be starting again. */
const patienceMs = 20_000

const tools = [
  { name: 'computer', description: 'Looks at programs on the person’s screen, and uses them.' },
  { name: 'turn_over', description: 'Says that a turn needs the screen no more.' },
].map((tool) => ({ ...tool, inputSchema: { type: 'object' } }))

/** What waits for an answer, by its number. */
const waiting = new Map()
let line = null

const open = () =>
  new Promise((opened, failed) => {
    const made = connect(socket)
    made.on('error', failed)
    made.once('connect', () => {
      made.write(`${JSON.stringify({ key })}\n`)
      createInterface({ input: made })
        .on('line', (text) => {
          const { id, ...answer } = JSON.parse(text)
          waiting.get(id)?.(answer)
        })
        // Its end is heard of all the same.
        .on('error', () => {})
      made.once('close', () => {
        line = null
        const answer = { text: 'The application has ended, and with it the use of the screen.', failed: true }
        for (const done of waiting.values()) done(answer)
      })
      opened(made)
    })
  })

async function openInTime() {
  for (const until = Date.now() + patienceMs; ; await new Promise((again) => setTimeout(again, 250))) {
    try {
      return await open()
    } catch (error) {
      if (Date.now() > until) throw error
    }
  }
}

async function call(id, { name, arguments: input = {}, _meta: meta = {} }) {
  try {
    line ??= openInTime()
    const way = await line
    if (way.destroyed) throw new Error('the application has just ended.')
    const answer = await new Promise((done) => {
      waiting.set(id, done)
      way.write(`${JSON.stringify({ id, call: name, input, about: meta['ridavuz/turn'] })}\n`)
    })
    waiting.delete(id)
    const picture = answer.picture ? [{ type: 'image', mimeType: 'image/png', data: answer.picture }] : []
    return { content: [{ type: 'text', text: answer.text }, ...picture], isError: answer.failed === true }
  } catch (error) {
    line = null
    return { content: [{ type: 'text', text: `The screen can’t be reached: ${error.message}` }], isError: true }
  }
}

const answers = {
  initialize: ({ protocolVersion }) => ({
    protocolVersion,
    capabilities: { tools: {} },
    serverInfo: { name: 'computer-use', version: '1.0.0' },
  }),
  ping: () => ({}),
  'tools/list': () => ({ tools }),
}

createInterface({ input: process.stdin })
  .on('line', async (text) => {
    const { id, method, params = {} } = JSON.parse(text)
    if (method === 'notifications/cancelled') {
      line?.then((way) => way.write(`${JSON.stringify({ cancel: params.requestId })}\n`)).catch(() => {})
    }
    if (id === undefined) return
    const answer = method === 'tools/call' ? await call(id, params) : answers[method]?.(params)
    const result = answer ? { result: answer } : { error: { code: -32601, message: `There is no ${method}.` } }
    process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', id, ...result })}\n`)
  })
  .on('close', () => process.exit())
