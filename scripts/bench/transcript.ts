/**
 * The real window on a very long conversation: how smooth it stays while a reply streams and somebody types, beside the same
 * window at rest; and what it keeps in memory of going from one conversation to the next.
 */
import { setTimeout as wait } from 'node:timers/promises'
import type { CDPSession, Page } from 'playwright'
import { startApplication } from '#tests/helpers/application.ts'
import { makePlace } from '#tests/helpers/place.ts'
import type { Figure } from './figure.ts'
import { longThread } from './page/longThread.ts'
import { switchTo, watchWindow } from './page/watch.ts'
import { type StandIn, startStandIn } from './standIn.ts'

/** Entries of each conversation. */
const lengths = { long: 10_000, middling: 2_000, short: 16 }
type Name = keyof typeof lengths

/**
 * Together these make 20,000 characters in 10 s: 500 deltas of 4 characters each second.
 */
const seconds = 10
const charactersPerSecond = 2_000
const charactersPerDelta = 4
const keyEveryMs = 60

export async function measureTranscript(display: string): Promise<Figure[]> {
  const place = makePlace()
  const threads = Object.entries(lengths).map(([id, entries]) => longThread(id, entries, place.folder))
  // Both lists give all threads, the path of a thread gives it with its entries, and any other
  // path gets an empty object.
  const engine = await startStandIn((path) => {
    if (path === '/v1/threads' || path === '/v1/threads/summary') return threads.map(({ thread }) => thread)
    return threads.find(({ thread }) => path === `/v1/threads/${thread.id}`) ?? {}
  })
  try {
    const { page, context, quit } = await startApplication(place, { display, environment: engine.environment })
    const session = await context.newCDPSession(page)
    // The time that the thread has worked, however busy the machine is.
    await session.send('Performance.enable', { timeDomain: 'threadTicks' })
    // The list of conversations has to be there before one of them can be opened.
    await page.getByText('middling').waitFor()
    const figures = [...(await measureStreaming(page, session, engine)), await measureSwitches(page, session)]
    await quit()
    return figures
  } finally {
    engine.end()
    await place.clear()
  }
}

const open = (page: Page, id: Name) => page.evaluate(switchTo, id)

/**
 * Types in the same way twice, 5 s at rest and then for as long as the reply streams. The reply
 * begins before the second watch and ends after it, so neither its first row nor its completion is
 * counted.
 */
async function measureStreaming(page: Page, session: CDPSession, engine: StandIn): Promise<Figure[]> {
  await open(page, 'long')
  await page.locator('[data-composer] textarea').focus()
  await wait(1_000)
  const idle = await typeDuring(page, session, () => wait((seconds * 1_000) / 2))

  const reply = await beginReply(page, engine, 'long')
  await wait(1_000)
  const busy = await typeDuring(page, session, reply.stream)
  await reply.end()
  return [
    { what: '10,000 entries at rest: 99 of 100 frames', value: idle.frame, most: null, unit: 'ms' },
    { what: '  99 of 100 keys painted', value: idle.key, most: null, unit: 'ms' },
    { what: "  the page's thread, a frame", value: idle.work, most: null, unit: 'ms' },
    { what: 'while a reply streams: 99 of 100 frames', value: busy.frame, most: 32, unit: 'ms' },
    { what: '  99 of 100 keys painted', value: busy.key, most: 50, unit: 'ms' },
    { what: "  the page's thread, a frame", value: busy.work, most: 8, unit: 'ms' },
    { what: '  rows drawn anew', value: busy.rows, most: 1, unit: '' },
  ]
}

/** In an open conversation. Answers how it goes on, for some seconds, and how it ends. */
export async function beginReply(page: Page, engine: StandIn, thread_id: string, name = 'now') {
  const tell = await engine.follower(thread_id)
  const about = { turn_id: `turn_${name}`, item_id: `reply_${name}` }
  const turn = { id: about.turn_id, thread_id, status: 'in_progress', item_ids: [`asking_${name}`] }
  const item = { id: about.item_id, turn_id: turn.id, kind: 'agent_message', status: 'in_progress', detail: '' }
  const question = { ...item, id: `asking_${name}`, kind: 'user_message', status: 'completed', detail: 'Why?' }
  // The order matters: the turn comes first, then the question in it, then the empty reply, to
  // which the deltas are added by the ids in `about`.
  tell('turn.started', { turn }, about)
  tell('item.completed', { item: question })
  tell('item.started', { item }, about)
  const reply = page.locator(`[data-cell-id="${item.id}"]`)
  // Only attached, because a reply without a word may have no size, and Playwright wouldn't call
  // it visible.
  await reply.waitFor({ state: 'attached' })
  return {
    stream: () => stream((delta) => tell('item.delta', { delta }, about)),
    async end() {
      tell('turn.completed', { turn: { ...turn, status: 'completed' } }, about)
      // Waits for words that `stream` sends last, so `end` has to come after a stream that has run
      // through.
      await reply.getByText(lastWords).waitFor()
    },
  }
}

const lastWords = 'That is all there is to say.'

const section = (n: number) => `## Step ${n}

After a reconnect the client trusted its own \`offset\`. Now it **asks the server** first and cuts the file there, so that
nothing is sent twice and [nothing is lost](https://example.com/${n}).

- The token is kept beside the file.
- It is checked before the *first* chunk leaves.

\`\`\`ts
const { offset } = await session.probe(token, ${n})
await send(file.slice(offset), { from: offset })
\`\`\`

| After a reconnect | Before | Now |
|---|--:|--:|
| Video, ${n} GB | 11 m 20 s | 38 s |

`

/**
 * Keeps its pace by the clock and not by counting waits. After 100 ms 200 characters are due,
 * which are 50 deltas; if a wait takes 50 ms too long, the next pass sends the 25 that are
 * missing. The text is filled up with whole sections, so it is somewhat longer than 20,000
 * characters.
 */
async function stream(tell: (delta: string) => void) {
  let text = ''
  for (let n = 1; text.length < seconds * charactersPerSecond; n++) text += section(n)
  text += lastWords
  const began = performance.now()
  for (let sent = 0; sent < text.length; await wait(1)) {
    const due = Math.min(text.length, ((performance.now() - began) / 1_000) * charactersPerSecond)
    for (; sent < due; sent += charactersPerDelta) tell(text.slice(sent, sent + charactersPerDelta))
  }
}

/**
 * Types until `run` is over and answers the 99th percentile of frames and keys, the thread's work
 * for each frame, and how many cells changed.
 */
async function typeDuring(page: Page, session: CDPSession, run: () => Promise<unknown>) {
  const watch = await page.evaluateHandle(watchWindow)
  const before = await workedMs(session)
  let isOver = false
  let keys = 0
  void run().then(() => (isOver = true))
  // The draft stays short, so that the composer keeps its height.
  for (; !isOver; keys++) await Promise.all([page.keyboard.press(keys % 40 < 20 ? 'a' : 'Backspace'), wait(keyEveryMs)])

  // Read before the watch ends, so that gathering its results doesn't count as work of the window.
  const worked = (await workedMs(session)) - before
  const { frames, slowKeys, changedCells } = await watch.evaluate((end) => end())
  await watch.dispose()
  // The watch reports only slow keys; the others count as 16 ms, so that the percentile is one of
  // all keys. Of 160 keys with 3 slow ones, 157 are filled in, and the 159th in order is the
  // middle one of the slow. More slow entries than keys would give a negative length, which
  // `Array` refuses, hence the 0.
  const quickKeys = Array<number>(Math.max(0, keys - slowKeys.length)).fill(16)
  return {
    frame: nearlyAll(frames),
    key: nearlyAll([...quickKeys, ...slowKeys]),
    work: worked / frames.length,
    rows: changedCells.length,
  }
}

/** What 99 of 100 stay within. */
const nearlyAll = (values: number[]) => values.toSorted((a, b) => a - b)[Math.ceil(values.length * 0.99) - 1]!

/**
 * `TaskDuration` is a sum in seconds that keeps growing, so only the difference of two readings
 * says something.
 */
async function workedMs(session: CDPSession): Promise<number> {
  const { metrics } = await session.send('Performance.getMetrics')
  return metrics.find(({ name }) => name === 'TaskDuration')!.value * 1_000
}

async function measureSwitches(page: Page, session: CDPSession): Promise<Figure> {
  // Each round ends on the short one, so that the same is on the screen at both readings.
  const round: Name[] = ['middling', 'long', 'middling', 'short']
  // `switches` has to be a multiple of the round's four: 100 are 25 whole rounds and end on the
  // short conversation.
  async function heapAfter(switches: number) {
    for (let done = 0; done < switches; done++) await open(page, round[done % round.length]!)
    await wait(1_000)
    // Objects that are let go during one collection may be freed only by the next.
    for (let times = 0; times < 3; times++) await session.send('HeapProfiler.collectGarbage')
    return (await session.send('Runtime.getHeapUsage')).usedSize / 2 ** 20
  }
  await open(page, 'short')
  // The first hundred fill whatever is kept once. What the second hundred adds is what grows with
  // every switch.
  const first = await heapAfter(100)
  return {
    what: 'heap after 200 switches, above that after 100',
    value: (await heapAfter(100)) - first,
    most: 3,
    unit: 'MB',
  }
}
