/*
 * Checks the bridge from the page's side: who may call a channel, which values it takes, and what
 * a page learns from a refusal. The first two tests give each channel a handler that only notes
 * its name, so an empty `ran` shows that a call was stopped before its handler. The last test
 * binds the world without such handlers and compares messages. The channels come from the keys of
 * `samples`, so one without a sample isn't tried here.
 */
import { expect, test } from 'vitest'
import type { Handlers, WindowInvocation } from '#core/channels/types.ts'
import type { Caller } from '#desktop/shell.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { sampleOf, samples } from './testing/samples.ts'
import { createWorld } from './testing/world.ts'

/**
 * The lookahead keeps names that begin with `vl:floating-prefs` among the window channels; any
 * other `vl:floating-` name is left out.
 */
const isFloating = (name: string) => /^vl:floating-(?!prefs)/.test(name)
const windowChannels = Object.keys(samples).filter((name) => !isFloating(name)) as WindowInvocation[]

/** A host in which every channel is answered by "done", with a way to call it as somebody else. */
async function everyChannel() {
  const world = createWorld()
  const { shell } = world
  const answers = new Map<string, (caller: Caller, ...values: unknown[]) => unknown>()
  const { handle } = shell.bridge
  // Must be replaced before `bind`, or the answers registered there would never reach `answers`.
  // The old `handle` was taken out first; calling `shell.bridge.handle` in here would call this
  // function again.
  shell.bridge.handle = (channel, answer) => {
    answers.set(channel, answer)
    return handle(channel, answer)
  }
  const ran: string[] = []
  const handlers = Object.fromEntries(
    windowChannels.map((name) => [
      name,
      () => {
        ran.push(name)
        return 'done'
      },
    ]),
  )
  world.bind(handlers as unknown as Partial<Handlers<WindowContext>>)
  // Calls the kept answer directly, so that a test can make up the caller. Being `async`, it also
  // turns an immediate throw into a rejection, which `rejects` needs.
  const call = async (caller: Caller, name: string, values: unknown[]) => answers.get(name)!(caller, ...values)
  return { ...world, ran, call }
}

test('every channel hears the page of a main window, and nobody else', async () => {
  const { shell, openWindow, pageOf, ran, call } = await everyChannel()
  const context = await openWindow()
  const side = pageOf(context)
  const { page } = side
  const { frame } = await side.openFrame({ url: 'app://ridavuz/plugin-host.html' })
  const own: Caller = { page, frame: page.mainFrame, url: page.url }
  const stranger = (await shell.openWindow()).page
  const closed = await openWindow()
  await closed.window.destroy()

  // The second poses as the main frame but for its id. The closed window's caller carries a good
  // address, so the address can't be what gets it refused.
  const others: [who: string, caller: Caller][] = [
    ['a frame inside the page', { ...own, frame, url: frame.url }],
    ['a frame that says it is the page', { ...own, frame: { ...page.mainFrame, id: frame.id } }],
    ['a page that has gone elsewhere', { ...own, url: 'https://example.org/' }],
    ['a window that is no main window', { page: stranger, frame: stranger.mainFrame, url: stranger.url }],
    ['a closed window', { page: closed.window.page, frame: closed.window.page.mainFrame, url: own.url }],
  ]
  for (const name of windowChannels) {
    for (const [who, caller] of others) {
      await expect(call(caller, name, sampleOf(name)), `${name} from ${who}`).rejects.toThrow(/^Refused$/)
    }
  }
  expect(ran).toEqual([])
  // The same samples now pass from the page itself, which shows that the refusals above were about
  // the caller and not the values.
  for (const name of windowChannels) expect(await side.invoke(name, ...sampleOf(name)), name).toBe('done')
  expect(ran).toEqual(windowChannels)
})

test('every channel refuses one value too many, one too few, and an ill-formed one', async () => {
  const { openWindow, pageOf, ran } = await everyChannel()
  const page = pageOf(await openWindow())
  // The board of a page that sends a wrong one is empty; that is its handler's business.
  const takesAnything = (name: string) => name === 'vl:vuzez-publish'
  for (const name of windowChannels) {
    const sample = sampleOf(name)
    const most = samples[name].length
    // A sample may leave out optional values. With one value of at most two, this gives the value
    // and `{}`, so that the added 1 is the third and goes beyond the limit.
    const full = [...sample, ...Array.from({ length: most - sample.length }, () => ({}))]
    await expect(page.invoke(name, ...full, 1), `${name}, one more`).rejects.toThrow('Too big')
    // Without values there is none to drop or spoil. The publishing channel is spared only these
    // checks; it must still refuse a value too many.
    if (most === 0 || takesAnything(name)) continue
    await expect(page.invoke(name, ...sample.slice(0, -1)), `${name}, one less`).rejects.toThrow()
    for (const at of sample.keys()) {
      const values = sample.with(at, { surprise: true })
      await expect(page.invoke(name, ...values), `${name}, value ${at}`).rejects.toThrow(`${at}`)
    }
  }
  expect(ran).toEqual([])
})

test("a page's refused call has the host's message and nothing else", async () => {
  const world = createWorld()
  world.bind()
  const page = world.pageOf(await world.openWindow())
  const refused: [channel: string, values: unknown[], message: string][] = [
    ['vl:request', [{ target: 'engine', method: 'GET', path: '/v1/secrets' }], 'Route not allowed'],
    ['vl:request', [{ target: 'platform', method: 'GET', path: '/api/data/export?all=1' }], 'Use the export dialog'],
    ['vl:request', [{ target: 'platform', method: 'POST', path: '/api/data/delete-account' }], 'Route not allowed'],
    ['vl:subscribe', [{ stream: 'engine-thread', id: 't1', cursor: '1a' }], 'Invalid cursor'],
    ['vl:open-external', ['http://example.org/'], 'Refused'],
    ['vl:workspace-search-text', ['word', { folder: '/elsewhere' }], 'Refused'],
    ['vl:simulator-tap', ['s', 1, 1], 'User gesture required'],
  ]
  for (const [channel, values, message] of refused) {
    // A call that wrongly succeeds yields its value instead of an error, and then fails the
    // comparison below, which wants the whole message and not just a part.
    const error = await page.invoke(channel, ...values).catch((error: Error) => error)
    expect(error, channel).toEqual(new Error(message))
  }
  expect(world.sent).toEqual([])
})
