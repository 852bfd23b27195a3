/** What it costs that people hold conversations together, on the platform, beside a conversation on this computer. */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { systemClock } from '#core/clock.ts'
import { slotKey } from '#main/windows/slots.ts'
import { saveOpenWindowList } from '#main/windows/windowFile.ts'
import type { Launch } from '#platform/computers/machine.ts'
import { createRunTask } from '#platform/computers/sandbox.ts'
import { startPlatform } from '#platform/platform.ts'
import { callerFor } from '#platform/testing/person.ts'
import { createPresenceClient, createPresenceMap } from '#renderer/foundation/thread/presence.ts'
import { createThreadSession } from '#renderer/foundation/thread/session.ts'
import { signIn, withPlatform } from '#tests/helpers/account.ts'
import { startApplication } from '#tests/helpers/application.ts'
import { makePlace, type Place } from '#tests/helpers/place.ts'
import { shareConversation, startPlatformProgram } from '#tests/helpers/platform.ts'
import { until } from '#tests/helpers/processes.ts'
import { type MainWindow, placeOf, windowOf } from '#tests/helpers/window.ts'
import { hostOverHttp } from '#tests/proxy/hostOverHttp.ts'
import { memoryOf } from './application.ts'
import { type Figure, median } from './figure.ts'
import { busyMs } from './idle.ts'
import { longThread } from './page/longThread.ts'
import { firstPicture, nextKey } from './page/watch.ts'
import { startStandIn } from './standIn.ts'

const messages = 12

export async function measureSharedMessage(display: string): Promise<Figure[]> {
  const [place, other] = [makePlace(), makePlace()]
  const platform = await startPlatformProgram({ settings: join(place.environment['RIDAVUZ_HOME']!, 'config.toml') })
  try {
    await shareConversation(platform, 'Harbour')
    // Without `words` the key is left out altogether, so the helper's own default holds. An empty
    // array is truthy and is passed on.
    const start = (place: Place, words?: string[]) => {
      const environment = { ...withPlatform(place, platform.url), ...platform.environment }
      return startApplication(place, { display, environment, ...(words && { words }) })
    }
    const slots = [0, 1, 2].map((number) => ({ slot: slotKey(place.folder, number), workspace: place.folder }))
    // Has to be saved before the start, since the application opens its windows from this list:
    // three on the same folder, told apart by their slot.
    saveOpenWindowList(place.userData, slots)
    const application = await start(place, [])
    await until('all windows', () => application.pages().length === slots.length)
    // All three windows belong to one application. The first two share a local conversation, and
    // the third holds the shared one with Ben's window in the other application.
    const [here, second, ada] = application.pages().map(windowOf) as [MainWindow, MainWindow, MainWindow]
    const colleague = await start(other)
    const ben = windowOf(colleague.page)
    await signIn(here.page, place, 'Ada')
    await signIn(ben.page, other, 'Ben')
    await here.trust()
    await here.talk('list')
    // The local conversation exists from the message above, so the second window can open it now.
    await second.open('list')
    for (const window of [ada, ben]) await window.open('Harbour')
    await spread([here, second, ada, ben])

    const took = { here: [] as number[], shared: [] as number[] }
    // The first of each only loads what is needed.
    for (let at = 0; at <= messages; at++) {
      // The number makes the words new each time, so the picture awaited cannot be that of an
      // earlier message.
      const local = await travel(here, second, `list ${at}`)
      const shared = await travel(ada, ben, `list ${at}`)
      if (at === 0) continue
      took.here.push(local)
      took.shared.push(shared)
    }
    for (const { quit } of [application, colleague]) await quit()
    const local = median(took.here)
    return [
      { what: 'a message reaches a second window after', value: local, most: null, unit: 'ms' },
      { what: '… another person’s page, times as late', value: median(took.shared) / local, most: 3, unit: '×' },
    ]
  } finally {
    // Its settings lie in one of the places, so it would go with that.
    await platform.end()
    // Comes after the platform has ended, as the first place holds its settings.
    for (const one of [place, other]) await one.clear()
  }
}

/** Some of each shows: the browser draws nothing in a window that is wholly covered. */
async function spread(windows: MainWindow[]) {
  for (const [at, { page }] of windows.entries()) {
    // Each window lies 110 pixels further right than the one before and is then brought to the
    // front, so a strip of every earlier one stays visible at its left.
    await placeOf(page, { left: at * 110, top: 30, width: 1100, height: 860 })
    await page.bringToFront()
  }
}

/** Milliseconds from the key in one window to the picture in the other. */
async function travel(from: MainWindow, to: MainWindow, words: string) {
  // The text is filled in before anything is timed. Both watchers must be in place before Enter,
  // or a quick message could arrive unseen.
  await from.composer.fill(words)
  const arrival = await to.page.evaluateHandle(firstPicture, { selector: '[data-kind="person"]', words })
  const press = await from.page.evaluateHandle(nextKey)
  await from.composer.press('Enter')
  // Each handle refers to an object in its page, and `evaluate` waits there for the promise it
  // holds. The two times come from different pages and are subtracted, so both must be read from a
  // common clock.
  const [{ at: seen }, pressed] = [await arrival.evaluate(({ seen }) => seen), await press.evaluate(({ at }) => at)]
  // Waits for the answer in both windows, so that the next message does not meet one that is still
  // being written.
  for (const window of [from, to]) await window.answered()
  return seen - pressed
}

const entries = 10_000
const openings = 5

export async function measureSharedOpening(display: string): Promise<Figure[]> {
  const places = { here: makePlace(), there: makePlace() }
  // The two conversations differ in name and folder, not in length. Their names also begin the ids
  // of their entries, which the reloads below look for.
  const long = { here: longThread('here', entries, places.here.folder), there: longThread('there', entries) }
  const engine = await startStandIn((path) => {
    if (path === '/v1/threads' || path === '/v1/threads/summary') return [long.here.thread]
    return path === '/v1/threads/here' ? long.here : {}
  })
  /** The event that the cloud computer has told last. */
  let last = 0
  const computer = await startStandIn((path) => {
    if (path === '/v1/threads') return { thread: long.there.thread }
    if (path === '/v1/threads/summary') return [long.there.thread]
    // `last` is read at each request, so whoever asks later gets the number of the latest event
    // told by then.
    return path === '/v1/threads/there' ? { ...long.there, latest_seq: last } : { artifacts: [], providers: [] }
  })
  const folder = mkdtempSync(join(tmpdir(), 'ridavuz-platform-'))
  const { RIDAVUZ_ENGINE_URL: url, RIDAVUZ_ENGINE_TOKEN: token } = computer.environment
  // A computer that already runs: `ended` never settles, and putting it to sleep or waking it does
  // nothing.
  const machine = { url, token, project: '/', files: '/', ended: new Promise<void>(() => {}), sleep() {}, wake() {} }
  const launch: Launch = async (disk) => {
    for (const one of Object.values(disk)) mkdirSync(one, { recursive: true })
    return { ...machine, stop: async () => {} }
  }
  const platform = await startPlatform({ folder, launch, run: await createRunTask(process.env) })
  try {
    const ask = await callerFor('Ada', platform.url)
    const { id, computerId } = await ask('POST', '/v1/threads', { title: 'Harbour' })
    // The computer has to be started before `follower` below can find the platform listening to
    // it.
    await ask('POST', `/api/computers/${computerId}/start`)
    const tell = await computer.follower('there')
    for (const turn of long.there.turns) {
      const turn_id = turn.id
      tell('turn.started', { turn: { ...turn, status: 'in_progress' } }, { turn_id })
      // A turn tells one event as it starts, one for each entry and one as it completes: with
      // three entries `last` grows by five. Nothing in the loop awaits, so no request is answered
      // with a count that is half done.
      for (const item of long.there.items.filter((item) => item.turn_id === turn_id)) {
        tell('item.completed', { item }, { turn_id, item_id: item.id })
        last++
      }
      tell('turn.completed', { turn }, { turn_id })
      last += 2
    }
    // Asks for what came after the last event but one. The length is 0, and so falsy, until the
    // platform has the very last event.
    const isWhole = async () => (await ask('GET', `/v1/threads/${id}/envelopes?since_seq=${last - 1}`)).envelopes.length
    await until('the platform has heard it all', isWhole, 60_000)

    const local = await startApplication(places.here, { display, environment: engine.environment })
    const shared = await startApplication(places.there, {
      ...{ display, environment: withPlatform(places.there, platform.url) },
    })
    await signIn(shared.page, places.there, 'Ada')
    const windows = { here: windowOf(local.page), there: windowOf(shared.page) }
    await windows.here.open('here')
    await windows.there.open('Harbour')
    const took = { here: [] as number[], there: [] as number[] }
    for (let round = 0; round < openings; round++) {
      for (const side of ['here', 'there'] as const) {
        // Both sides reload in turn in each round, and all five rounds count, since the openings
        // above have already loaded each conversation once.
        await windows[side].reload()
        // Entries are numbered from 0, so the last is `here_9999` or `there_9999`.
        const selector = `[data-cell-id="${side}_${entries - 1}"]`
        const picture = await windows[side].page.evaluateHandle(firstPicture, { selector })
        // `age` is taken in place of `at`, since there is no key press here to subtract.
        took[side].push((await picture.evaluate(({ seen }) => seen)).age)
        await wait(1_000)
      }
    }
    for (const { quit } of [local, shared]) await quit()
    const here = median(took.here)
    return [
      { what: 'a start with a conversation of 10,000 entries', value: here, most: null, unit: 'ms' },
      { what: '… with a shared one, longer by', value: median(took.there) - here, most: 2_000, unit: 'ms' },
    ]
  } finally {
    for (const place of Object.values(places)) await place.clear()
    await platform.stop()
    for (const { end } of [engine, computer]) end()
    // The platform keeps its data in this folder and has to be stopped before it goes. A folder
    // that is still busy is tried again up to five times.
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}

const conversations = 1_000
const readers = 50
const restMs = 60_000

export async function measurePlatform(): Promise<Figure[]> {
  const platform = await startPlatformProgram()
  try {
    const ada = await platform.callerFor('Ada')
    const ids: string[] = []
    for (let at = 0; at < conversations; at++) {
      // Made one after the other, so `ids` keeps the order in which they were created.
      ids.push((await ada('POST', '/v1/threads', { title: `Conversation ${at}` })).id)
    }
    // The token is fetched before the process is killed and used afterwards by all the readers.
    const { accessToken, user } = await platform.signInAs('Ada')
    // What it has needed for that would count, too.
    await platform.kill()
    // From here on the program is a process that has not made the 1,000 conversations itself, and
    // it is reached under the same address.
    const host = hostOverHttp(platform.url, accessToken)
    const presence = createPresenceMap()
    // The readers live in this process and not in a browser, so their own work does not count
    // towards the platform's. They share one presence map, and each has its own session and
    // presence client.
    const open = ids.slice(0, readers).map((id) => {
      const session = createThreadSession({ host, threadId: id, conversationId: id, me: user.id, accountId: user.id })
      void session.start()
      const client = { host, clock: systemClock, presence, conversationId: id, visible: true, canSend: true }
      return { session, client: createPresenceClient(client) }
    })
    const isLive = ({ session }: (typeof open)[number]) => session.store.getState().connection.state === 'live'
    // A reader that is still connecting would cost more than a silent one, so the measuring waits
    // for all fifty.
    await until('everybody reads', () => open.every(isLive))
    // One that has run for an hour has long compiled what it needs.
    for (let times = 0; times < 60; times++) {
      // Sixty sweeps over 50 conversations make 3,000 requests, each sweep waiting for the one
      // before.
      await Promise.all(ids.slice(0, readers).map((id) => ada('GET', `/v1/threads/${id}/presence`)))
    }
    // Lets the work of those requests die down before the first reading.
    await wait(20_000)
    const before = busyMs(platform.pid())
    await wait(restMs)
    // The process id is asked for at each reading. Of a minute, 300 ms busy would be 0.5 percent
    // of one core.
    const busy = busyMs(platform.pid()) - before
    const memory = memoryOf(platform.pid())
    for (const { session, client } of open) {
      // Clients and sessions stop before the platform ends, so that they do not go on asking a
      // server that is gone.
      client.stop()
      session.stop()
    }
    return [
      { what: 'the platform with 50 silent readers, of a core', value: (busy / restMs) * 100, most: 1, unit: '%' },
      { what: '… and 1,000 conversations, its memory', value: memory, most: 150, unit: 'MB' },
    ]
  } finally {
    await platform.end()
  }
}
