/*
 * Drives the X11 code against a real server instead of a mock, because the order of requests,
 * replies and events is what is being tested. One connection, `display`, is opened before all the
 * tests and shared by them; most tests open a second one to play another program, and close it
 * when they finish. The server's state is shared too, such as its keyboard, its clipboard and its
 * list of windows, so a test that changes them lets go again where a later step depends on it.
 * What the server or window manager does in its own time is polled for, while a harmless `atom`
 * request serves as a round trip after calls that can't be awaited.
 */
import { spawn } from 'node:child_process'
import { mkdtempSync, openSync, readFileSync, readSync, rmSync, writeFileSync } from 'node:fs'
import { hostname, tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { virtualDisplay } from '../../scripts/setup/display.mjs'
import { cookieFile } from '#core/x11/cookies.ts'
import { type Display, Objection } from '#core/x11/display.ts'
import { createHands } from '#core/x11/hands.ts'
import { holdKeys, readKeyboard, setKey, signOf } from '#core/x11/keyboard.ts'
import { halves, words } from '#core/x11/packets.ts'
import { pictureOf, screenFile, watchPicture } from '#core/x11/pictures.ts'
import { monitorsOf } from '#core/x11/screens.ts'
import { offerText, readText } from '#core/x11/selections.ts'
import * as windows from '#core/x11/windows.ts'
import { personsDisplay } from './display.ts'

let screen: Awaited<ReturnType<typeof virtualDisplay>>
let display: Display
const { poll } = expect

/**
 * `personsDisplay` answers null on any system but Linux or when the server refuses, so a failed
 * entry shows at the first use of the result.
 */
const enter = async () => (await personsDisplay({ DISPLAY: screen.name }))!

beforeAll(async () => {
  screen = await virtualDisplay({ width: 640, height: 480 })
  display = await enter()
})
// The connection ends before its server does. Either may be unset when `beforeAll` failed halfway.
afterAll(() => {
  display?.end()
  screen?.end()
})

/** A plain window of one colour, as another program might have it. */
async function otherWindow(on: Display, { colour = 0x336699, managed = true } = {}) {
  const window = on.newId()
  // Bits of the mask that says which values follow. The values must stand in the order of their
  // bits, so the colour (2) comes before the flag that keeps the window manager away (512).
  const [background, unmanaged] = [2, 1 << 9]
  const looks = words(0, background | unmanaged, colour, Number(!managed))
  // Request 1 creates the window at x 10, y 20, 100 wide and 50 high, without a border. The tests
  // that look at pixels count on these numbers.
  await on.carryOut(1, 0, words(window, on.root), halves(10, 20, 100, 50, 0, 1), looks)
  await windows.writeProperty(on, window, '_NET_WM_NAME', 'UTF8_STRING', new TextEncoder().encode('Über'))
  await windows.showWindow(on, window)
  return window
}

test('answers find who asked, refusals too, and the end of the display ends all that waits', async () => {
  // All three are asked at once, so each answer has to find its own question; the repeated name
  // must give the same number.
  const names = ['ONE', 'TWO', 'ONE']
  const [one, two, again] = await Promise.all(names.map(display.atom))
  expect([one === again, one === two]).toEqual([true, false])
  // Request 8 has no reply when it succeeds, so `carryOut` must still notice a refusal. Request 15
  // has one, and is refused with error 3 because no window has the number 1.
  await expect(display.carryOut(8, 0, words(1))).rejects.toBeInstanceOf(Objection)
  await expect(display.ask(15, 0, words(1))).rejects.toThrow('refuses request 15 (3)')
  expect(await display.extension('NO-SUCH-THING')).toBe(null)
  expect(await monitorsOf(display)).toMatchObject([{ x: 0, y: 0, width: 640, height: 480 }])

  const other = await enter()
  // Not awaited: the connection ends while the question is still open, and the promise must reject
  // instead of hanging.
  const late = other.ask(15, 0, words(other.root))
  other.end()
  await expect(late).rejects.toThrow('gone')
  await expect(other.atom('ONE')).rejects.toThrow('gone')
  expect(await personsDisplay({ DISPLAY: ':9999' })).toBe(null)
})

test('only who has the cookie gets in', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'ridavuz-cookie-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const [right, wrong] = [1, 2].map((value) => new Uint8Array(16).fill(value))
  const file = join(folder, 'cookies')
  // The server takes the first free number, so the file is written for all that it may be.
  const numbers = Array.from({ length: 200 }, (_, number) => number)
  const write = (file: string, cookie: Uint8Array) =>
    writeFileSync(file, Buffer.concat(numbers.map((number) => cookieFile(hostname(), number, cookie))))
  write(file, right!)
  write(`${file}-wrong`, wrong!)
  // The server picks a free number itself and writes it to descriptor 3, the fourth entry of
  // `stdio`. With `-fbdir` it keeps its pixels in a file in the folder.
  const server = spawn('Xvfb', ['-displayfd', '3', '-nolisten', 'tcp', '-fbdir', folder, '-auth', file], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  // Listens before anything can kill the server, so its exit isn't missed. Vitest runs these hooks
  // last one first, so the server has ended when the folder is removed.
  const gone = new Promise((done) => server.once('exit', done))
  onTestFinished(async () => {
    server.kill()
    await gone
  })
  const number = await new Promise<string>((found) => server.stdio[3]!.once('data', (said) => found(`${said}`.trim())))
  const environment = { DISPLAY: `:${number}`, XAUTHORITY: file }
  const inside = await personsDisplay(environment)
  expect(inside).not.toBe(null)
  expect(await personsDisplay({ ...environment, XAUTHORITY: `${file}-wrong` })).toBe(null)

  await otherWindow(inside!)
  const pixels = join(folder, 'Xvfb_screen0')
  const { from, line, width } = screenFile(readFileSync(pixels))
  const pixel = Buffer.alloc(4)
  await poll(() => {
    // Row 30, column 20, at four bytes a pixel. That lies inside the window, which covers columns
    // 10 to 109 and rows 20 to 69.
    readSync(openSync(pixels, 'r'), pixel, 0, 4, from + 30 * line + 4 * 20)
    // The lowest byte comes first, so 0x336699 is read as 99, 66, 33. The fourth byte holds no
    // colour.
    return [...pixel.subarray(0, 3)]
  }).toEqual([0x99, 0x66, 0x33])
  expect(width).toBe(inside!.width)
})

test('a window is found by its title, shown as a panel, taken off the screen, and comes back as it was', async () => {
  const other = await enter()
  const window = await otherWindow(other)
  onTestFinished(other.end)
  expect(await windows.titleOf(display, window)).toBe('Über')
  // The window manager keeps this list on the root window. While the property is missing it counts
  // as empty, so polling simply goes on.
  const isManaged = async () => {
    const found = await windows.readProperty(display, display.root, '_NET_CLIENT_LIST')
    return new Uint32Array(found?.value.slice().buffer ?? new ArrayBuffer(0)).includes(window)
  }
  const states = async () => (await windows.readProperty(display, window, '_NET_WM_STATE'))?.value.length
  await poll(isManaged).toBe(true)
  // Twice, because a window that was already a panel must come back in the same state, without
  // states piling up or getting lost.
  for (const _ of [1, 2]) {
    windows.withdraw(display, window)
    // The manager must have let go first: it may clear the states of a window that is withdrawn,
    // and would then wipe out what `makePanel` sets.
    await poll(isManaged).toBe(false)
    await windows.makePanel(display, window, false)
    await windows.showWindow(display, window)
    await poll(isManaged).toBe(true)
    // Three states, each an atom of four bytes.
    await poll(states).toBe(12)
  }
  // Request 43 asks for the input focus; the window that has it stands at byte 8 of the reply.
  const focused = async () => (await display.ask(43, 0)).word(8)
  await windows.activate(display, window)
  await poll(focused).toBe(window)
})

test('pictures show what is there, and word of a change comes once until somebody has looked', async () => {
  const other = await enter()
  onTestFinished(other.end)
  // Without the window manager nobody moves or frames the window, so its pixels are just its own
  // colour.
  const window = await otherWindow(other, { colour: 0x112233, managed: false })
  let changes = 0
  const watched = (await watchPicture(display, display.root, () => changes++))!
  // Request 61 paints the background again. A width and height of 0 reach to the window's far
  // edges.
  const drawAgain = () => other.carryOut(61, 0, words(window), halves(0, 0, 0, 0))
  await poll(() => changes).toBe(1)
  await drawAgain()
  // A round trip on the watching connection: events sent before the reply arrive before it, so a
  // second word would have been counted by now.
  await display.atom('ANYTHING')
  expect(changes).toBe(1)
  watched.next()
  // Requests of two connections have no order between them. This reply proves that the server has
  // seen `next` before the other program draws.
  await display.atom('SEEN')
  await drawAgain()
  await poll(() => changes).toBe(2)
  watched.end()
  const picture = await pictureOf(display, window, { x: 0, y: 0, width: 100, height: 50 })
  expect([picture.length, ...picture.subarray(0, 3)]).toEqual([100 * 50 * 4, 0x33, 0x22, 0x11])
})

test('held keys run whatever is on, with any lock, and belong to one program at a time', async () => {
  const hands = (await createHands(display))!
  const keyboard = await readKeyboard(display)
  // Presses the keys in the order given and releases them in reverse, so the modifiers are down
  // when the last key is hit.
  const press = (...names: number[]) => {
    const keys = names.map((sign) => keyboard.find(sign)!.key)
    for (const key of keys) hands.key(key, true)
    for (const key of keys.reverse()) hands.key(key, false)
  }
  const [control, alt, numLock] = [0xffe3, 0xffe9, 0xff7f] as const
  let pressed = 0
  const off = await holdKeys(display, 'Control+Alt+Space', () => pressed++)
  if (typeof off === 'string') throw new Error(off)
  const other = await enter()
  onTestFinished(other.end)
  // Both spellings mean the same keys, and the server grants them to one connection only. Keys
  // without a modifier are turned down as invalid.
  expect(await holdKeys(other, 'Ctrl+Alt+Space', () => {})).toBe('taken')
  expect(await holdKeys(other, 'Space', () => {})).toBe('invalid')
  press(control, alt, signOf('Space'))
  await poll(() => pressed).toBe(1)
  // The server matches held keys against the exact state of modifiers and locks, so with Num Lock
  // on the same keys must still be caught. Control+Space without Alt must not count, or the total
  // would end at 3.
  press(numLock)
  press(control, signOf('Space'))
  press(control, alt, signOf('Space'))
  await poll(() => pressed).toBe(2)
  // Switches the lock off again on the shared keyboard.
  press(numLock)
  off()
  // `off` gives nothing to wait for. The round trip makes sure that the keys are free before the
  // other program asks for them.
  await display.atom('LET_GO')
  const taken = await holdKeys(other, 'Control+Alt+Space', () => {})
  expect(taken).toBeTypeOf('function')

  // A key that carries no sign yet. The keyboard is read anew below, as `keyboard` still shows how
  // it was.
  const [free] = keyboard.unused
  await setKey(display, free!, signOf('ß'))
  expect((await readKeyboard(display)).find(signOf('ß'))).toMatchObject({ key: free })
})

test('texts go from one program to another, long ones too', async () => {
  const other = await enter()
  onTestFinished(other.end)
  expect(await readText(display, 'CLIPBOARD')).toBe(null)
  // The long text has 900,000 characters but 1,500,000 bytes, as the euro sign takes three. A
  // plain X request holds at most 262,140, and a cut between pieces may fall inside a character.
  for (const text of ['Größe', 'ab€'.repeat(300_000)]) {
    const off = await offerText(other, 'CLIPBOARD', text)
    expect(await readText(display, 'CLIPBOARD')).toBe(text)
    off()
  }
})
