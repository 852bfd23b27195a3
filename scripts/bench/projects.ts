/** What it costs to have a great many projects, and to have made a great many things. */
import { setTimeout as wait } from 'node:timers/promises'
import { join } from 'node:path'
import { systemClock } from '#core/clock.ts'
import { type ChangedFile, saveCall } from '#engine/changes/records.ts'
import { openStore } from '#engine/store/store.ts'
import { startApplication } from '#tests/helpers/application.ts'
import { makePlace } from '#tests/helpers/place.ts'
import { windowOf } from '#tests/helpers/window.ts'
import { type Figure, median } from './figure.ts'
import { longThread } from './page/longThread.ts'
import { switchTo } from './page/watch.ts'
import { busyFor, pictureAfter } from './picture.ts'
import { startStandIn } from './standIn.ts'

const projects = 500
const rounds = 5
const words = 100

export async function measureProjectList(display: string): Promise<Figure[]> {
  const place = makePlace()
  const folders = Array.from({ length: projects }, (_, at) => `/w/project-${at}`)
  const others = folders.map((folder, at) => longThread(`other ${at}`, 8, folder))
  const threads = [longThread('talk', 400, place.folder), ...others]
  const engine = await startStandIn((path) => {
    if (path === '/v1/threads' || path === '/v1/threads/summary') return threads.map(({ thread }) => thread)
    // The id is encoded before it is compared, since the path of a request is: a name such as
    // `other 7` holds a space. A path that nothing matches gets an empty object.
    return threads.find(({ thread }) => path === `/v1/threads/${encodeURIComponent(thread.id)}`) ?? {}
  })
  try {
    const { page, quit } = await startApplication(place, { display, environment: engine.environment })
    const took = { none: [] as number[], project: [] as number[] }
    for (let round = 0; round <= rounds; round++) {
      // Both groupings take turns within a round, so that a machine that slows down meanwhile
      // burdens both figures alike.
      for (const grouping of ['none', 'project'] as const) {
        await page.evaluate(
          ([grouping, folders]) => {
            // The 500 projects are stored for `none` as well, so the two passes differ in the
            // grouping alone. Storage must be written before the reload, after which the page
            // starts with it.
            const kept = folders.map((folder) => ({ folder }))
            localStorage.setItem('ridavuz.local-projects:local', JSON.stringify(kept))
            localStorage.setItem('ridavuz.sessions.grouping', grouping)
          },
          [grouping, folders] as const,
        )
        await windowOf(page).reload()
        await page.locator('[data-row-id]').first().waitFor()
        await page.evaluate(switchTo, 'talk')
        // Fetched anew in each pass, once the reloaded page has switched to `talk`, so that `tell`
        // speaks to the page as it is now.
        const tell = await engine.follower('talk')
        // The two passes of a round share this id, which does no harm: the page is reloaded
        // between them.
        const item = { id: `reply_${round}`, turn_id: 'turn_0', kind: 'agent_message', status: 'in_progress' }
        tell('item.started', { item }, { item_id: item.id, turn_id: item.turn_id })
        // Gives the switch and the new item time to settle, so that their work is not counted with
        // the words.
        await wait(2_000)
        const busy = await busyFor(page, async () => {
          for (let word = 0; word < words; word++) {
            tell('item.delta', { delta: 'and so on ' }, { item_id: item.id, turn_id: item.turn_id })
            await wait(20)
          }
        })
        // A hundred words at 20 ms apart take at least two seconds, but only the busy part counts:
        // 150 ms of work would be 1.5 ms a word. Round 0 is falsy and is left out.
        if (round) took[grouping].push(busy / words)
      }
    }
    await quit()
    return [
      { what: 'a streamed word, page at work', value: median(took.none), most: null, unit: 'ms' },
      {
        what: '… beside 500 projects, times as long',
        value: median(took.project) / median(took.none),
        most: 1.3,
        unit: '×',
      },
    ]
  } finally {
    engine.end()
    await place.clear()
  }
}

export async function measureArtifacts(display: string): Promise<Figure[]> {
  // The awaits stand in one array and run one after the other, so the two applications do not
  // compete.
  const [few, many] = [await firstCards(display, 10), await firstCards(display, 100_000)]
  return [
    { what: 'first cards of the artifacts, after ten calls', value: few, most: null, unit: 'ms' },
    { what: '… after 100,000 calls, later by', value: many - few, most: 500, unit: 'ms' },
  ]
}

/** Every tenth call has written something that people read, as agents do. */
async function firstCards(display: string, calls: number): Promise<number> {
  const place = makePlace()
  const store = await openStore({
    folder: join(place.environment['RIDAVUZ_HOME']!, 'tasks', 'runtime'),
    clock: systemClock,
  })
  // Forty lines of 22 characters make 880, which is also the `size` that each call is saved with.
  const diff = '+ one more line of it\n'.repeat(40)
  // The store's own timers let a process end.
  const awake = setInterval(() => {}, 1000)
  // Each batch is one write: 100,000 calls take twenty, and ten calls take a single one that
  // `Math.min` cuts short.
  for (let from = 0; from < calls; from += 5_000) {
    await store.write((sql) => {
      for (let at = from; at < Math.min(calls, from + 5_000); at++) {
        // The remainder is 0 for 0, 10, 20 and so on, which become notes. Ten calls thus give one
        // note, just enough for a first card to wait for, and 100,000 give 10,000.
        const path = at % 10 ? `src/${at}.ts` : `notes/${at}.md`
        const files = [{ path, change: 'added', diff } as ChangedFile]
        const call = { thread: `t${at % 500}`, turn: 't', call: `c${at}`, folder: place.folder, size: diff.length }
        saveCall(sql, { ...call, began: at, ended: at, files, truncated: false })
      }
    })
  }
  // Left running, this interval would itself keep the process from ending.
  clearInterval(awake)
  store.stop()
  try {
    const { page, quit } = await startApplication(place, { display })
    await windowOf(page).trust()
    const times: number[] = []
    for (let round = 0; round <= rounds; round++) {
      const open = () => page.keyboard.press('F9')
      // The page changes its address within the key event itself, so no call from the driver lies
      // between key and page. `once` matters: the Escape below is a key as well and would open the
      // artifacts again.
      await page.evaluate(() => addEventListener('keydown', () => (location.hash = '#/artifacts'), { once: true }))
      const took = await pictureAfter(page, { selector: '[data-artifact]' }, open)
      if (round) times.push(took)
      await page.keyboard.press('Escape')
      // The next round has to begin without cards, or it would find the old ones at once.
      await page.locator('[data-place]').waitFor({ state: 'detached' })
      await wait(500)
    }
    await quit()
    return median(times)
  } finally {
    await place.clear()
  }
}
