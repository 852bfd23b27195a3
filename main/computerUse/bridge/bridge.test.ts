/*
 * Drives the whole bridge on a virtual display, with real browser windows, a spawned tool server
 * that speaks JSON lines, and a second pair of hands in the person's place. `beforeAll` builds
 * these one upon another, and the tests then share them. A call goes through the server to the
 * bridge; what came of it is read from the answer, from the last `status` reported, and from
 * window titles, in which the pages write what happened to them. The tests must run in their
 * order: the second types into the window that the first opened and was allowed to use.
 */
import { spawn } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { inflateSync } from 'node:zlib'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { pause, systemClock } from '#core/clock.ts'
import { createHands } from '#core/x11/hands.ts'
import type { Display } from '#core/x11/display.ts'
import { bytes, halves, words } from '#core/x11/packets.ts'
import { pointerOf, pressedKeys } from '#core/x11/devices.ts'
import { seenWindows } from '#core/x11/whose.ts'
import { titleOf, windowsIn } from '#core/x11/windows.ts'
import { personsDisplay } from '#desktop/system/display.ts'
import type { ComputerUseBridge, ComputerUseBridgeStatus } from '#main/computerUse/bridge.ts'
import { makePlace } from '#tests/helpers/place.ts'
import { type PersonsHands, virtualDisplay } from '../../../scripts/setup/display.mjs'
import { createBridgeServer } from './server.ts'
import { wordsOf } from './words.ts'

/**
 * Run from the last to the first, so whatever is started must be pushed after what it depends on:
 * pages and servers end before the bridge, the bridge before the bus and the display.
 */
const stops: (() => unknown)[] = []
const { root: folder, clear } = makePlace()
// Last: browsers write there until they have ended, and one of them the bridge has started.
stops.push(clear)
let display: Display
let bridge: ComputerUseBridge
/**
 * Replaced on every report of the bridge, so tests poll this variable and must not keep an older
 * object.
 */
let status: ComputerUseBridgeStatus
let server: ReturnType<typeof startServer>
let person: PersonsHands
let environment: Record<string, string | undefined>

const browser = process.env.RIDAVUZ_BROWSER ?? 'chromium'

/**
 * `env` replaces the child's environment instead of adding to it: the server knows nothing but the
 * socket and its key. `mayEnter` below accepts only `right`, so another key gets errors for
 * answers.
 */
function startServer(key = 'right') {
  const child = spawn(process.execPath, ['marketplace/computer-use/mcp/server.mjs'], {
    env: { RIDAVUZ_CU_APP_SOCKET: bridge.socketPath, RIDAVUZ_CU_BRIDGE_TOKEN: key },
    stdio: ['pipe', 'pipe', 'inherit'],
  })
  stops.push(() => child.kill())
  // By request id, since several calls are open at once and a call that waits for the person is
  // answered after later ones. Ids are never used twice, so old entries do no harm.
  const waiting = new Map<number, (answer: { text: string; isError: boolean; picture?: string }) => void>()
  createInterface({ input: child.stdout }).on('line', (line) => {
    const { id, result } = JSON.parse(line)
    const [{ text }, picture] = result.content
    waiting.get(id)?.({ text, isError: result.isError, ...(picture && { picture: picture.data }) })
  })
  let last = 0
  // Resolves for failed calls too, with `isError` set, so tests check that instead of catching. If
  // the server ends first, the promise never settles. Calls with the same `turn` and
  // `conversation` continue the same use of the screen; another of either has to be named.
  const call = (
    action: string,
    more: object = {},
    { turn = 'turn one', name = 'computer', conversation = 'c1' } = {},
  ) =>
    new Promise<{ text: string; isError: boolean; picture?: string }>((done) => {
      const id = ++last
      waiting.set(id, done)
      // The title given here comes back in the question to the person, where the first test looks
      // for it as the conversation's name.
      const params = {
        name,
        arguments: { action, ...more },
        _meta: { 'ridavuz/turn': { conversation, title: 'Letters', turn } },
      }
      child.stdin.write(`${JSON.stringify({ jsonrpc: '2.0', id, method: 'tools/call', params })}\n`)
    })
  return { call, end: () => child.kill() }
}

/** A page whose title says what has happened to it. */
function writePage(name: string): string {
  const page = join(folder, `${name}.html`)
  // The textarea fills the window, so a press anywhere in the page lands on it, and it has the
  // focus for typing. Only the horizontal place tells a click from a drag: down at 300 and up at
  // 300 is `clicked`, up at 400 is `dragged`. A drag straight down would count as a click.
  writeFileSync(
    page,
    `<title>${name}</title><textarea autofocus style="position:fixed;inset:0;width:100%"></textarea><script>
    document.querySelector('textarea').oninput = ({ target }) => (document.title = '${name}: ' + target.value)
    let from = 0
    onmousedown = ({ screenX }) => (from = screenX)
    onmouseup = ({ screenX }) => (document.title = '${name} was ' + (screenX === from ? 'clicked' : 'dragged'))</script>`,
  )
  return page
}

/** One in a window of its own. */
async function openPage(name: string, flags: string[] = []) {
  const page = writePage(name)
  // Each page gets a profile folder of its own; with a shared one, a second browser would hand its
  // page to the first and exit. `detached` makes the child the head of a process group, which the
  // negative pid below then kills as a whole.
  const child = spawn(
    browser,
    [
      `--app=file://${page}`,
      `--user-data-dir=${join(folder, name)}`,
      '--no-sandbox',
      '--no-first-run',
      '--disable-gpu',
      '--password-store=basic',
      '--force-renderer-accessibility',
      ...flags,
    ],
    { env: environment, stdio: 'ignore', detached: true },
  )
  // With all that it has started.
  stops.push(() => process.kill(-child.pid!, 'SIGKILL'))
  // Only once the title is there can a test count on the window.
  await expect.poll(titles).toContain(name)
}

async function titles(): Promise<string[]> {
  // Goes two levels deep, because a window manager puts windows into frames of its own and the
  // page's title may stand on the inner one. A frame that closes between the two questions counts
  // as empty.
  const frames = await windowsIn(display, display.root)
  const inner = await Promise.all(frames.map((window) => windowsIn(display, window).catch(() => [])))
  return Promise.all([...frames, ...inner.flat()].map((window) => titleOf(display, window)))
}

beforeAll(async () => {
  const { name, end, hands: theirs } = await virtualDisplay({ width: 1600, height: 1000, hands: true })
  stops.push(end)
  person = theirs
  mkdirSync(join(folder, 'home'))
  const { PATH } = process.env
  // The words have a socket of their own, which two tests at a time would take from each other.
  const own = join(folder, 'run')
  // `--nofork` keeps the bus this very child, so killing it ends it. Its address is the first
  // thing it prints, and nothing that needs the bus may start before that is read.
  const bus = spawn('dbus-daemon', ['--session', '--nofork', '--print-address'], {
    env: { PATH, HOME: join(folder, 'home'), DISPLAY: name, XDG_RUNTIME_DIR: own },
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  stops.push(() => bus.kill())
  const address = await new Promise<string>((said) => bus.stdout.once('data', (text) => said(`${text}`.trim())))
  environment = {
    ...{ PATH, HOME: join(folder, 'home'), DISPLAY: name },
    ...{ DBUS_SESSION_BUS_ADDRESS: address, ACCESSIBILITY_ENABLED: '1' },
  }
  // Whoever begins before the registry of words answers stays mute.
  await wordsOf(environment, [process.pid], 1)
  display = (await personsDisplay(environment, 'linux'))!
  bridge = await createBridgeServer({
    ...{ socketPath: join(folder, 'bridge.sock'), environment },
    mayEnter: (key) => key === 'right',
    onStateChange: (now) => (status = now),
    // Gives back key and values as they are, so a test can check whom and what a question names
    // without depending on its wording.
    hostTranslate: (key, values) => `${key} ${JSON.stringify(values ?? {})}`,
    // What the bridge would merely log is thrown again here and not swallowed.
    logError: (_, error) => {
      throw error
    },
  })
  stops.push(() => bridge.stop())
  const hands = (await createHands(display))!
  // A key and a button are down before the bridge starts, and nothing here lets them go. The first
  // test expects to find neither held, so these two lines have to stay ahead of `start`.
  hands.key(50, true)
  hands.button(1, true)
  status = await bridge.start()
  server = startServer()
})
afterAll(async () => {
  for (const stop of stops.toReversed()) await stop()
})

/**
 * The call that raises the question must be under way but not awaited yet: it settles only after
 * the answer given here, and awaiting it first would wait forever. Returns what the person would
 * have read.
 */
const allow = async (isAllowed = true) => {
  await expect.poll(() => status.pendingConsent).not.toBeNull()
  const { id, headline, reason } = status.pendingConsent!
  bridge.respondConsent(id, isAllowed)
  return `${headline} ${reason}`
}

/** A window of this very process, which nobody has allowed. */
async function showOwnWindow(x: number, y: number, width: number, height: number, letsThrough = false) {
  const window = display.newId()
  const [background, unmanaged, map] = [1 << 1, 1 << 9, 8]
  const place = halves(x, y, width, height, 0, 1)
  // The values follow the order of their bits in the mask: first the background, then 1 for
  // unmanaged. Unmanaged, the window is neither framed nor moved by the window manager, so it
  // covers exactly the place asked for. Its red is what `colourAt` later reads as 255, 0, 0.
  display.tell(1, 0, words(window, display.root), place, words(0, background | unmanaged, 0xff0000, 1))
  const { code } = (await display.extension('SHAPE'))!
  const [rectangles, forPresses] = [1, 2]
  // No rectangle follows the offsets, so the region that takes presses is empty and they reach the
  // window beneath. It is set before the window is shown.
  if (letsThrough) display.tell(code, rectangles, bytes(0, forPresses, 0, 0), words(window), halves(0, 0))
  await display.carryOut(map, 0, words(window))
  return () => display.carryOut(4, 0, words(window))
}

/** Its colours at a place, where nothing is but one. */
async function colourAt(picture: string, x: number, y: number): Promise<number[]> {
  const bytes = Buffer.from(picture, 'base64')
  const parts: Buffer[] = []
  // Walks the chunks of a PNG: after 8 bytes of signature, each has 4 for the length, 4 for the
  // type, its data, and 4 for the checksum, hence 12 more than the length. The image data may be
  // spread over several chunks and is one stream only when joined.
  for (let at = 8; at < bytes.length; at += 12 + bytes.readUInt32BE(at)) {
    if (bytes.toString('latin1', at + 4, at + 8) === 'IDAT')
      parts.push(bytes.subarray(at + 8, at + 8 + bytes.readUInt32BE(at)))
  }
  const [width, lines] = [bytes.readUInt32BE(16), inflateSync(Buffer.concat(parts))]
  // Three bytes for each pixel and one in front that names the line's filter: 4801 for a width of
  // 1600.
  const row = 3 * width + 1
  // Each line says how it differs from the one above.
  return [0, 1, 2].map((colour) => {
    // Adds up the differences from the top line down to `y`, modulo 256: 255 and then 129 make
    // 384, which is 128. The filter byte is skipped unread, so this holds only for pictures whose
    // lines all use that one filter.
    let value = 0
    for (let line = 0; line <= y; line++) value += lines[line * row + 1 + 3 * x + colour]!
    return value & 0xff
  })
}

test('a program is seen and used once the person has allowed it, and no other', { timeout: 240_000 }, async () => {
  expect([await pressedKeys(display), (await pointerOf(display)).buttons], 'what was held is let go').toEqual([[], []])
  await openPage('Letter')
  const { call } = server
  // Before anything is allowed, a look gives names alone. The name is taken from there because the
  // browser can be another one on each machine.
  const [, program] = /ask the person: (.+)\./.exec((await call('look')).text)!
  expect(await call('click', { x: 300, y: 300 })).toMatchObject({ isError: true })
  const refused = call('open', { text: program, why: 'To write it.' })
  expect(await allow(false)).toContain(`{"conversation":"Letters","program":"${program}"} To write it.`)
  expect(await refused).toMatchObject({ isError: true, text: expect.stringContaining('hasn’t allowed') })
  // The use begins only after the person has agreed, so a refusal leaves no session behind.
  expect(status.sessions).toEqual([])

  const asked = call('open', { text: program, why: 'To write it.' })
  await allow()
  expect(await asked).toMatchObject({ isError: false })
  expect(status.sessions).toMatchObject([{ sessionId: 'c1', target: program }])
  await call('click', { x: 300, y: 300 })
  await expect.poll(titles).toContain('Letter was clicked')
  await call('drag', { x: 300, y: 300, to_x: 400, to_y: 300 })
  await expect.poll(titles).toContain('Letter was dragged')
  await call('type', { text: 'Größe €5, @home' })
  await expect.poll(titles).toContain('Letter: Größe €5, @home')

  // As some desktops draw the whole screen: seen and pressed through, it hides nothing.
  const closeAll = await showOwnWindow(0, 0, 1600, 1000, true)
  // At 300 the allowed page lies beneath, so the red drawn over it is shown; at 1200 nothing
  // allowed does, so it stays grey.
  const [through, behind] = await Promise.all(
    [300, 1200].map(async (x) => colourAt((await call('look', { picture: true })).picture!, x, 790)),
  )
  expect([through, behind]).toEqual([
    [255, 0, 0],
    [128, 128, 128],
  ])
  await closeAll()

  const close = await showOwnWindow(800, 0, 800, 1000)
  expect((await call('look')).text).toMatch(/Größe €5, @home/)
  const { picture } = await call('look', { picture: true })
  expect(await colourAt(picture!, 1000, 400), 'another program is grey').toEqual([128, 128, 128])
  expect(await colourAt(picture!, 300, 400)).toEqual([255, 255, 255])
  // Both ends of a drag are checked: the second starts on the allowed page and still fails,
  // because it ends at 1000, inside the window that begins at 800.
  for (const [action, more] of [
    ['click', { x: 1000, y: 400 }],
    ['drag', { x: 300, y: 300, to_x: 1000, to_y: 400 }],
  ] as const) {
    expect((await call(action, more)).text).toContain('which you may not use')
  }
  await close()

  // A lock screen leaves the focus where it was.
  const [asynchronous, now] = [1, 0]
  await display.ask(31, 0, words(display.root, now), bytes(asynchronous, asynchronous, 0, 0))
  expect((await call('type', { text: 'secret' })).text).toContain('has the keyboard for itself')
  await display.carryOut(32, 0, words(now))

  // The same program, but it is the application's own.
  await openPage('Ridavuz', ['--class=Ridavuz'])
  for (const [action, more] of [
    ['click', { x: 300, y: 300 }],
    ['type', { text: 'x' }],
    ['keys', { text: 'Enter' }],
  ] as const) {
    expect((await call(action, more)).text).toBe('Ridavuz itself is for the person alone.')
  }
  expect(await titles()).toContain('Ridavuz')
  // No `why` is needed, since the program is allowed already and nobody is asked. The Backspace
  // after it shows that the letter's window, not the application's own, has the keys again.
  expect(await call('open', { text: program })).toMatchObject({ isError: false })
  await call('keys', { text: 'Backspace' })
  await expect.poll(titles).toContain('Letter: Größe €5, @hom')
})

test('whoever takes the mouse has it, until they say otherwise', { timeout: 240_000 }, async () => {
  const { call } = server
  const type = (text: string, turn?: string) => call('type', { text }, turn ? { turn } : {})
  const shift = 0xffe1
  // What they do meanwhile it doesn’t see either.
  person.press(shift)
  await expect.poll(() => status.mode).toBe('paused')
  // Not awaited, because the look waits for the person's hands to be off, and `resume` comes only
  // further down. That the session shows `look` proves that the call has arrived and is waiting.
  const looking = call('look')
  await expect.poll(() => status.sessions[0]?.action).toBe('look')
  await bridge.resume()
  expect((await looking).text).toContain('The person was at their screen meanwhile')

  person.press(shift)
  await expect.poll(() => status.mode).toBe('paused')
  const waiting = type('!')
  // That nothing was typed can't be polled for, as the title is right from the start; so it gets
  // some time in which it could go wrong.
  await pause(systemClock, 300)
  expect(await titles()).toContain('Letter: Größe €5, @hom')
  await bridge.resume()
  expect((await waiting).text).toContain('The person was at their screen meanwhile')
  await expect.poll(titles).toContain('Letter: Größe €5, @hom!')
  // Whoever helps from far away moves the mouse as programs do.
  const far = (await createHands(display))!
  for (const move of [person.move, far.move]) {
    move(500, 500)
    await expect.poll(() => status.mode).toBe('paused')
    await bridge.resume()
    expect((await call('click', { x: 300, y: 300 })).isError).toBe(false)
  }

  // On its way to a question, their hand takes nothing over.
  const denied = call('open', { text: 'openbox', why: 'Why not.' })
  await expect.poll(() => status.pendingConsent).not.toBeNull()
  person.move(600, 600)
  await expect.poll(() => status.mode).toBe('paused')
  await allow(false)
  expect((await denied).text).toContain('hasn’t allowed')
  // Nobody called `resume`: the answer to the question, even a no, has ended the pause.
  expect(status.mode).toBe('ready')

  const asked = call('open', { text: 'openbox', why: 'Why not.' }, { turn: 'turn that asks' })
  await expect.poll(() => status.pendingConsent).not.toBeNull()
  await bridge.stopControl()
  expect((await asked).text).toContain('has ended the use of their screen')
  expect([status.sessions, status.pendingConsent]).toEqual([[], null])
  // Ending the use holds for every turn that was running, the one that had the screen and the one
  // that was still asking.
  for (const turn of ['turn one', 'turn that asks']) {
    expect((await type('?', turn)).text).toContain('has ended the use of their screen')
  }

  // Another turn goes on with what was allowed, until that is taken back.
  expect((await type('?', 'turn two')).isError).toBe(false)
  await expect.poll(titles).toContain('Letter: Größe €5, @hom!?')
  await call('', {}, { name: 'turn_over', turn: 'turn two' })
  expect(status.sessions).toEqual([])
  expect((await type('?', 'turn three')).isError).toBe(false)
  // Counted while the screen is in use; once the Engine has gone, four windows fewer must be left.
  const marked = (await seenWindows(display)).length
  server.end()
  // With its Engine all use ends.
  await expect.poll(() => status.sessions).toEqual([])
  await expect.poll(async () => (await seenWindows(display)).length).toBe(marked - 4)

  await bridge.revokeAll()
  server = startServer()
  // The turn is a new one, so the error comes from the permission taken back and not from a turn
  // that was ended.
  expect((await server.call('type', { text: '?' }, { turn: 'turn four' })).isError).toBe(true)
  expect((await startServer('wrong').call('look')).isError).toBe(true)
})

test('a program begins by its name, never by a command line', { timeout: 240_000 }, async () => {
  const open = (text: string) => server.call('open', { text, why: 'To read them.' }, { turn: 'turn five' })
  const page = writePage('Notes')
  const menu = join(folder, 'home/.local/share/applications')
  mkdirSync(menu, { recursive: true })
  // The menu entry carries the whole command line. `open` is given only its name, finds it in
  // whatever case, and takes the arguments from the entry.
  const words = `"${browser}" --app=file://${page} --user-data-dir=${folder}/notes --password-store=basic --no-sandbox --no-first-run %U`
  writeFileSync(join(menu, 'notes.desktop'), `[Desktop Entry]\nType=Application\nName=Notes\nExec=${words}\n`)
  expect((await open('notes; touch there')).text).toContain('There is no program')
  const asked = open('notes')
  expect(await allow()).toContain('"program":"Notes"')
  expect((await asked).isError).toBe(false)
  await expect.poll(titles).toContain('Notes')

  // Two conversations have one keyboard between them, and each its own window.
  await openPage('Memo')
  const other = { turn: 'turn of another', conversation: 'c2' }
  // What the first conversation was allowed doesn't count for this one: it sees names alone and
  // has to ask for itself.
  const [, programs] = /ask the person: (.+)\./.exec((await server.call('look', {}, other)).text)!
  const also = server.call('open', { text: programs!.split(', ').at(-1), why: 'To write one.' }, other)
  await allow()
  expect((await also).isError).toBe(false)
  // Four calls run at once, two for each conversation with three letters each. Had they mixed, or
  // a window not been brought back before its turn at the keys, neither title would end in six
  // equal letters.
  const type = (letter: string, whose: object) =>
    Promise.all([0, 1].map(() => server.call('type', { text: letter.repeat(3) }, whose)))
  await Promise.all([type('n', { turn: 'turn five' }), type('m', other)])
  await expect.poll(titles).toEqual(expect.arrayContaining(['Notes: nnnnnn', 'Memo: mmmmmm']))
})
