/**
 * What the host itself costs between a page and its Engine, without the browser: one more hop for a request, and many
 * event streams at the same time. The Engine is a small server in a process of its own.
 */
import { spawn } from 'node:child_process'
import { createInterface } from 'node:readline'
import type { StreamFrame } from '#core/records/streams.ts'
import { createWorld } from '#main/bridge/testing/world.ts'
import { type Figure, median } from './figure.ts'

const streams = 50
const eventsPerSecond = 200

/** Milliseconds on a clock that all processes of this computer share. */
const now = () => Number(process.hrtime.bigint()) / 1e6

/**
 * The text of the child process; the rate is filled in here, and doubled backslashes reach the
 * child as single ones. Each tick sends all events due since the stream began, so a late timer
 * catches up: at 0.2 events a millisecond, 23 ms make 4 due. `seq` is raised before `previous_seq`
 * is read, which gives 1 and 0 for the first event.
 */
const engine = `
  import { createServer } from 'node:http'
  const now = () => Number(process.hrtime.bigint()) / 1e6
  const server = createServer((request, response) => {
    if (!request.url.includes('/events')) {
      request.resume().on('end', () => response.end('{"turn":{"id":"u1"}}'))
      return
    }
    response.writeHead(200, { 'content-type': 'text/event-stream' })
    const began = now()
    let seq = 0
    const ticks = setInterval(() => {
      const due = Math.floor((now() - began) * ${eventsPerSecond / 1000})
      while (seq < due) {
        const event = { seq: ++seq, previous_seq: seq - 1, event: 'item.delta', payload: { delta: 'and so on ' }, at: now() }
        response.write('event: item.delta\\ndata: ' + JSON.stringify(event) + '\\n\\n')
      }
    }, 5)
    response.on('close', () => clearInterval(ticks))
  })
  server.listen(0, '127.0.0.1', () => console.log(server.address().port))
  process.stdin.resume().on('end', () => process.exit())
`

export async function measurePageBridge(seconds = 60): Promise<Figure[]> {
  // Its input stays an open pipe on purpose: the child exits when that ends, so it doesn't outlive
  // this process.
  const server = spawn(process.execPath, ['--input-type=module', '-e', engine], { stdio: ['pipe', 'pipe', 'inherit'] })
  try {
    // The first line printed is the port, which the system picks. It comes only once the server
    // listens, so no request can be too early.
    const { value: port } = await createInterface(server.stdout)[Symbol.asyncIterator]().next()
    const world = createWorld({ fetch })
    const window = await world.openWindow()
    const connection = { endpoint: new URL(`http://127.0.0.1:${port}`), token: 'token' }
    Object.assign(window.engine!, { connected: connection })

    const direct: number[] = []
    const forwarded: number[] = []
    const body = { prompt: 'Hello' }
    const asked = { target: 'engine', method: 'POST', path: '/v1/threads/t1/turns', body } as const
    // Both ways are timed in the same round, one after the other, so a busy computer weighs on
    // both. The medians are subtracted at the end.
    for (let round = 0; round < 3_000; round++) {
      const began = now()
      const headers = { authorization: `Bearer ${connection.token}`, 'content-type': 'application/json' }
      const url = new URL(asked.path, connection.endpoint)
      // The answer is read to its end, so the direct time covers the whole exchange and not just
      // the headers.
      await (await fetch(url, { method: asked.method, headers, body: JSON.stringify(body) })).json()
      const between = now()
      await world.bridge.forwardRequest(window, asked)
      direct.push(between - began)
      forwarded.push(now() - between)
    }

    const delays: number[] = []
    const last = new Map<string, number>()
    let wrong = 0
    // This has to be in place before the first subscription, or early events would miss the count.
    Object.assign(window.window.page, {
      push(_: string, { subscription, kind, frame }: StreamFrame) {
        // An `open` frame is expected and costs nothing; a frame of another kind that isn't an
        // event counts as wrong.
        if (kind !== 'event') return void (wrong += kind === 'open' ? 0 : 1)
        const { seq, at } = frame!.data as { seq: number; at: number }
        delays.push(now() - at)
        if (seq !== (last.get(subscription) ?? 0) + 1) wrong++
        // The number that came is kept even after a gap, so 1, 2, 4, 5 counts one error and not
        // two.
        last.set(subscription, seq)
      },
    })
    for (let id = 0; id < streams; id++) {
      await world.bridge.handlers['vl:subscribe'](window, { stream: 'engine-thread', id: `t${id}`, cursor: null })
    }
    await new Promise((over) => setTimeout(over, seconds * 1_000))
    // 50 streams at 200 events for 60 seconds make 600,000; 594,000 arrivals would be 1% short.
    // Streams opened early send before the wait begins, so more may arrive, and the share is held
    // at zero or above.
    const expected = streams * eventsPerSecond * seconds
    return [
      { what: 'forwarding a request adds', value: median(forwarded) - median(direct), most: 1, unit: 'ms' },
      { what: `of ${streams} streams, events lost or out of order`, value: wrong, most: 0, unit: '' },
      {
        what: 'events that came too late to count',
        value: Math.max(0, 1 - delays.length / expected) * 100,
        most: 1,
        unit: '%',
      },
      { what: '99 of 100 events leave the host within', value: most(delays), most: 50, unit: 'ms' },
    ]
  } finally {
    // Runs after a failure as well, since a living child would keep this process from ending.
    server.kill()
  }
}

/** What 99 of 100 values stay below. */
const most = (values: number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length * 0.99)]!
