/** What the running application costs: an event on its way to the page, and the memory of one more window. */
import { randomBytes } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { PageGlobals } from '#core/bridge/hostApi.ts'
import { version } from '#core/version.ts'
import { startApplication } from '#tests/helpers/application.ts'
import { makePlace, type Place } from '#tests/helpers/place.ts'
import { until } from '#tests/helpers/processes.ts'
import { type Figure, median } from './figure.ts'

export async function measureApplication(display: string): Promise<Figure[]> {
  const place = makePlace()
  try {
    return await measure(place, display)
  } finally {
    await place.clear()
  }
}

async function measure(place: Place, display: string): Promise<Figure[]> {
  const engine = await startEventSource()
  const application = await startApplication(place, { display, environment: engine.environment })
  const delays = await measureEvents(application.page, engine)

  const sizes = [await settledMemory(place)]
  for (let more = 1; more <= 3; more++) {
    await application.page.evaluate(() => (globalThis as unknown as PageGlobals).ridavuz.newWindow())
    await until('the new window', () => application.pages().length === 1 + more)
    sizes.push(await settledMemory(place))
  }
  await application.quit()
  engine.end()
  return [
    { what: 'an event from the Engine to a page', value: median(delays), most: 5, unit: 'ms' },
    { what: 'one more window', value: (sizes.at(-1)! - sizes[0]!) / (sizes.length - 1), most: 40, unit: 'MB' },
  ]
}

type Page = Awaited<ReturnType<typeof startApplication>>['page']

async function measureEvents(page: Page, engine: Awaited<ReturnType<typeof startEventSource>>) {
  const events = 300
  const measured = page.evaluate(
    (events) =>
      new Promise<number[]>((done) => {
        const delays: number[] = []
        const host = (globalThis as unknown as PageGlobals).ridavuz
        void host.subscribe({ stream: 'engine-thread', id: 'thr_bench', cursor: null }, ({ frame }) => {
          if (!frame) return
          const { sentAt } = (frame.data as { payload: { sentAt: number } }).payload
          if (delays.push(performance.timeOrigin + performance.now() - sentAt) === events) done(delays)
        })
      }),
    events,
  )
  const stream = await engine.stream
  for (let seq = 1; seq <= events; seq++) {
    const payload = { delta: 'and so on ', sentAt: performance.timeOrigin + performance.now() }
    const event = {
      seq,
      previous_seq: seq - 1,
      event: 'item.delta',
      thread_id: 'thr_bench',
      item_id: 'item_1',
      payload,
    }
    stream.write(`event: item.delta\ndata: ${JSON.stringify(event)}\n\n`)
    await new Promise((next) => setTimeout(next, 10))
  }
  return measured
}

/** A server that the host takes for an Engine, with one stream of events that is written here. */
async function startEventSource() {
  const token = randomBytes(32).toString('base64url')
  let opened: (stream: ServerResponse) => void
  const stream = new Promise<ServerResponse>((open) => (opened = open))
  const server = createServer((request, response) => {
    const { port } = server.address() as AddressInfo
    if (request.url!.includes('/events')) {
      response.writeHead(200, { 'content-type': 'text/event-stream' }).flushHeaders()
      return opened(response)
    }
    const capabilities = { threads: true, turns: true, event_replay: true, turn_operation_idempotency: true }
    const info = {
      service: 'ridavuz-runtime-api',
      runtime_api_version: '1.0',
      ridavuz_version: version,
      auth_required: true,
      bind_host: '127.0.0.1',
      port,
      capabilities,
    }
    response.writeHead(200, { 'content-type': 'application/json' })
    response.end(JSON.stringify(request.url === '/v1/runtime/info' ? info : []))
  })
  await new Promise<void>((ready) => server.listen(0, '127.0.0.1', ready))
  const { port } = server.address() as AddressInfo
  return {
    stream,
    environment: { RIDAVUZ_ENGINE_URL: `http://127.0.0.1:${port}`, RIDAVUZ_ENGINE_TOKEN: token },
    end: () => {
      server.closeAllConnections()
      server.close()
    },
  }
}

/** Megabytes that these processes take, memory that several share divided among them, once it has stopped changing. */
async function settledMemory(place: Place) {
  await new Promise((settled) => setTimeout(settled, 3_000))
  return place
    .processes()
    .map((pid) => Number(/^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8'))?.[1]) / 1_024)
    .reduce((sum, size) => sum + size, 0)
}
