import { expect, test } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import { createSignal } from '#core/signal.ts'
import type { Inside } from '#desktop/chromium/inside.ts'
import { createServices } from './services.ts'

/** A browser of which only the answers count, by a word of the question. */
async function withBrowser(answers: Record<string, () => unknown>, system = 'linux') {
  const clock = createTestClock()
  const events = createSignal<[string, ...unknown[]]>()
  const asked: string[] = []
  const start: (() => Promise<void> | void)[] = []
  const inside = {
    clock,
    atStart: (run: () => Promise<void>) => void start.push(run),
    onExtension: events.on,
    unsupported: () => 'unsupported' as const,
    async extension(source: string) {
      asked.push(source)
      // The first word that occurs in the script picks the answer; a script without a match gets
      // undefined. `getInfo` has an empty list by default, because the displays are read at every
      // start. An answer that throws becomes a rejected promise, as the function is async.
      return Object.entries({ ...answers, getInfo: answers['getInfo'] ?? (() => []) }).find(([word]) =>
        source.includes(word),
      )?.[1]()
    },
  } as Partial<Inside> as Inside
  const services = createServices(inside, { system })
  // Taken before the start has run, so it holds the assumed display.
  const before = services.displays.all()
  for (const run of start) await run()
  return { services, before, clock, asked, tell: events.tell }
}

const area = (left: number, width: number) => ({ left, top: 0, width, height: 900 })
const display = (id: string, left: number, more = {}) => ({
  id,
  isEnabled: true,
  isPrimary: false,
  displayZoomFactor: 0,
  bounds: area(left, 1440),
  workArea: area(left, 1400),
  ...more,
})

test('displays are told when they change, and never are there none', async () => {
  // The disabled "c" is left out and the primary "b" comes first, hence "b", "a".
  let all = [display('a', 1440), display('b', 0, { isPrimary: true }), display('c', 9, { isEnabled: false })]
  const { services, before, tell, clock } = await withBrowser({ getInfo: () => all })
  const { displays } = services
  let changes = 0
  displays.onChange(() => changes++)
  const ids = () => displays.all().map(({ id }) => id)
  expect([before.length, ids()]).toEqual([1, ['b', 'a']])
  expect(displays.nearest({ x: 1440, y: 2000 }).id).toBe('a')
  expect(displays.nearest({ x: 1439, y: -9 })).toMatchObject({ id: 'b', scale: 1, workArea: { x: 0, width: 1400 } })

  // The same answer again is no change. Of the three readings only the next one counts: the empty
  // list after it leaves "a" as it was, so `changes` ends at 1.
  tell('displays')
  await clock.advance(0)
  all = [display('a', 0, { displayZoomFactor: 2 })]
  tell('displays')
  await clock.advance(0)
  all = []
  tell('displays')
  await clock.advance(0)
  expect([changes, ids(), displays.all()[0]?.scale]).toEqual([1, ['a'], 2])
})

test('a notice that the browser can’t show has failed, once', async () => {
  const { services, clock, tell } = await withBrowser({
    'notifications.create': () => {
      throw new Error('No room\n    at somewhere')
    },
  })
  const heard: string[] = []
  const notice = services.notifications.show({ title: '', body: '' })
  notice.onFailed((reason) => heard.push(reason))
  notice.onClosed(() => heard.push('closed'))
  await clock.advance(0)
  // The failure has removed the entry, so neither this event nor the closing after it adds a line.
  tell('notice closed', 'notice-1')
  notice.close()
  expect(heard).toEqual(['No room'])
})

test('a clipboard that never answers holds up neither the caller nor the next', async () => {
  let silent = true
  const { services, clock } = await withBrowser({ offscreen: () => (silent ? new Promise(() => {}) : 'text') })
  const first = services.clipboard.writeText('lost').catch((error: Error) => error.message)
  const second = services.clipboard.readText()
  // The first order gives up at 5,000 ms. The second is asked only then, when the browser answers
  // again, and its own patience starts with its turn.
  await clock.advance(4_000)
  silent = false
  await clock.advance(1_000)
  expect([await first, await second]).toEqual(['The clipboard could not be reached.', 'text'])
})

test('where the browser keeps the computer awake, it does so until the last has let go', async () => {
  const mac = await withBrowser({}, 'darwin')
  const offs = ['one', 'two'].map((reason) => mac.services.power.preventSuspension(reason))
  // The first is let go twice but counts once, so the release comes with the third call; the
  // fourth does nothing.
  for (const off of [offs[0], ...offs, offs[1]]) if (typeof off === 'function') off()
  expect(mac.asked.filter((source) => source.includes('KeepAwake'))).toEqual([
    "() => chrome.power.requestKeepAwake('system')",
    '() => chrome.power.releaseKeepAwake()',
  ])
})
