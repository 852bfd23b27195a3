/** What the running application costs: an event on its way to the page, and the memory of one more window. */
import { readFileSync } from 'node:fs'
import type { PageGlobals } from '#core/bridge/hostApi.ts'
import { startApplication } from '#tests/helpers/application.ts'
import { makePlace, type Place } from '#tests/helpers/place.ts'
import { until } from '#tests/helpers/processes.ts'
import { type Figure, median, settleMs } from './figure.ts'
import { type StandIn, startStandIn } from './standIn.ts'

const moreWindows = 3

export async function measureApplication(display: string): Promise<Figure[]> {
  const place = makePlace()
  try {
    return await measure(place, display)
  } finally {
    await place.clear()
  }
}

async function measure(place: Place, display: string): Promise<Figure[]> {
  const engine = await startStandIn()
  const application = await startApplication(place, { display, environment: engine.environment })
  await whole(application.page)
  const delays = await measureEvents(application.page, engine)

  // What the driver makes the browser keep of each page isn't the application's.
  await application.context.browser()!.close()
  const address = /^Debugging: (http:\S+)$/m.exec(application.output())![1]!
  const withOne = await settledMemory(place, address)
  for (let more = 1; more <= moreWindows; more++) {
    const before = await listPages(address)
    await evaluate(before[0]!, 'void ridavuz.newWindow()')
    const isNew = ({ id }: ListedPage) => before.every((page) => page.id !== id)
    const page = await until('the new window', async () => (await listPages(address)).find(isNew))
    // One that the next covers before it has drawn would cost too little.
    await until('the whole page', () => evaluate(page, isWhole))
  }
  const withAll = await settledMemory(place, address)
  await application.quit()
  engine.end()
  return [
    { what: 'an event from the Engine to a page', value: median(delays), most: 5, unit: 'ms' },
    { what: 'one more window, at rest', value: (withAll - withOne) / moreWindows, most: 40, unit: 'MB' },
  ]
}

type Page = Awaited<ReturnType<typeof startApplication>>['page']

const isWhole = "performance.getEntriesByName('composer-takes-keys').length > 0"
const whole = (page: Page) => until('the whole page', () => page.evaluate(isWhole))

interface ListedPage {
  id: string
  url: string
  webSocketDebuggerUrl: string
}

async function listPages(address: string) {
  const listed = (await (await fetch(new URL('/json/list', address))).json()) as ListedPage[]
  return listed.filter(({ url }) => url.startsWith('https://ridavuz.invalid/'))
}

const patienceMs = 20_000

/** Asks the browser something about a page, and leaves that alone again. */
function ask({ url, webSocketDebuggerUrl }: ListedPage, method: string, params = {}) {
  const socket = new WebSocket(webSocketDebuggerUrl)
  return new Promise<{ result?: { value?: unknown } }>((done, failed) => {
    const fail = () => failed(new Error(`No answer to ${method} from ${url}`))
    const timer = setTimeout(fail, patienceMs)
    socket.onopen = () => socket.send(JSON.stringify({ id: 1, method, params }))
    socket.onmessage = ({ data }) => done(JSON.parse(data).result ?? {})
    socket.onerror = fail
    socket.onclose = () => {
      clearTimeout(timer)
      fail()
    }
  }).finally(() => socket.close())
}

const evaluate = async (page: ListedPage, expression: string) =>
  (await ask(page, 'Runtime.evaluate', { expression })).result?.value

async function measureEvents(page: Page, engine: StandIn) {
  const events = 300
  const measured = page.evaluate(
    (events) =>
      new Promise<number[]>((done, failed) => {
        const delays: number[] = []
        const host = (globalThis as unknown as PageGlobals).ridavuz
        void host.subscribe({ stream: 'engine-thread', id: 'thr_bench', cursor: null }, ({ kind, frame }) => {
          // Nobody opens it again here, so the rest would never come.
          if (kind === 'end' || kind === 'error') failed(new Error('The stream of events has ended'))
          if (!frame) return
          const { sentAt } = (frame.data as { payload: { sentAt: number } }).payload
          if (delays.push(performance.timeOrigin + performance.now() - sentAt) === events) done(delays)
        })
      }),
    events,
  )
  const tell = await engine.follower('thr_bench')
  for (let sent = 0; sent < events; sent++) {
    tell(
      'item.delta',
      { delta: 'and so on ', sentAt: performance.timeOrigin + performance.now() },
      { item_id: 'item_1' },
    )
    await new Promise((next) => setTimeout(next, 10))
  }
  return measured
}

/**
 * The memory of these processes, once it has stopped changing. On a busy computer pages keep their garbage for minutes: what
 * the first gave back only later would count for the others.
 */
async function settledMemory(place: Place, address: string) {
  await new Promise((settled) => setTimeout(settled, settleMs))
  for (const page of await listPages(address)) await ask(page, 'HeapProfiler.collectGarbage')
  await new Promise((settled) => setTimeout(settled, 2_000))
  return place
    .processes()
    .map(memoryOf)
    .reduce((sum, size) => sum + size, 0)
}

/** In megabytes. What several processes share is divided among them. */
export const memoryOf = (pid: number) =>
  Number(/^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8'))?.[1]) / 1_024
