/** The windows of a display, our own and those of other programs, and what the window manager is asked about them. */
import { decodeUtf8 } from '#core/web.ts'
import type { Display } from './display.ts'
import { bytes, halves, packetOf, words } from './packets.ts'

const opcodes = {
  changeAttributes: 2,
  map: 8,
  unmap: 10,
  queryTree: 15,
  changeProperty: 18,
  getProperty: 20,
  sendEvent: 25,
}

/** What one can hear of a window, and the kinds of the events that then come. */
export const hearing = { structureBelow: 1 << 19, properties: 1 << 22 }
export const events = { unmapped: 18, placed: 22, property: 28, message: 33 }

export const listen = (display: Display, window: number, what: number) =>
  display.carryOut(opcodes.changeAttributes, 0, words(window, 1 << 11, what))

/** The lowest one first. */
export async function windowsIn(display: Display, parent: number): Promise<number[]> {
  const answer = await display.ask(opcodes.queryTree, 0, words(parent))
  return answer.words(32, answer.half(16))
}

export interface Property {
  type: number
  value: Uint8Array
}

/** Null when the window hasn't got it, or is gone. `remove`: takes it away in the same step. */
export async function readProperty(display: Display, window: number, name: string, remove = false) {
  const all = 0x1fffffff
  const asked = words(window, await display.atom(name), 0, 0, all)
  const answer = await display.ask(opcodes.getProperty, Number(remove), asked).catch(() => null)
  if (!answer?.word(8)) return null
  return { type: answer.word(8), value: answer.bytes(32, (answer.word(16) * answer.byte(1)) / 8) } satisfies Property
}

/** `type`: what it holds; all but texts are numbers of 32 bits. */
export async function writeProperty(
  display: Display,
  window: number,
  name: string | number,
  type: string,
  value: Uint8Array,
) {
  const property = typeof name === 'number' ? name : await display.atom(name)
  const kind = await display.atom(type)
  const size = /STRING/.test(type) ? 8 : 32
  const room = display.largest - 64
  for (let at = 0; at === 0 || at < value.length; at += room) {
    const part = value.subarray(at, at + room)
    const [replace, append] = [0, 2]
    const head = [words(window, property, kind), bytes(size, 0, 0, 0), words((part.length * 8) / size)]
    display.tell(opcodes.changeProperty, at === 0 ? replace : append, ...head, part)
  }
}

export async function titleOf(display: Display, window: number): Promise<string> {
  const found = await readProperty(display, window, '_NET_WM_NAME')
  return found ? decodeUtf8(found.value) : ''
}

/** Asks the window manager for something, as programs that manage windows do. */
export async function askManager(display: Display, window: number, message: string, ...values: number[]) {
  const data = [...values, 0, 0, 0, 0, 0].slice(0, 5)
  const event = [bytes(events.message, 32), halves(0), words(window, await display.atom(message), ...data)]
  sendEvent(display, display.root, hearing.structureBelow | (1 << 20), event)
}

export function sendEvent(display: Display, to: number, mask: number, event: readonly Uint8Array[]) {
  display.tell(opcodes.sendEvent, 0, words(to, mask), ...event)
}

const panelStates = (display: Display) =>
  Promise.all(['ABOVE', 'SKIP_TASKBAR', 'SKIP_PAGER'].map((name) => display.atom(`_NET_WM_STATE_${name}`)))

/**
 * Keeps a window above all others, out of the task bar and without a frame. It holds from when it is next shown, and then it
 * takes the keys only if `focus` says so.
 */
export async function makePanel(display: Display, window: number, focus: boolean) {
  await writeProperty(display, window, '_NET_WM_STATE', 'ATOM', words(...(await panelStates(display))))
  const everyDesktop = 0xffffffff
  await writeProperty(display, window, '_NET_WM_DESKTOP', 'CARDINAL', words(everyDesktop))
  const userTime = '_NET_WM_USER_TIME'
  if (!focus) await writeProperty(display, window, userTime, 'CARDINAL', words(0))
  else await readProperty(display, window, userTime, true)
  // Of its five numbers the first says that the third one counts: no decorations.
  await writeProperty(display, window, '_MOTIF_WM_HINTS', '_MOTIF_WM_HINTS', words(2, 0, 0, 0, 0))
}

/** The same for a window that is on the screen already: whoever manages it decides about what it says of itself. */
export async function keepAbove(display: Display, window: number) {
  const [above, ...others] = await panelStates(display)
  const [add, asProgram] = [1, 1]
  await askManager(display, window, '_NET_WM_STATE', add, above!, 0, asProgram)
  await askManager(display, window, '_NET_WM_STATE', add, ...others, asProgram)
}

export const showWindow = (display: Display, window: number) => display.carryOut(opcodes.map, 0, words(window))

/** Takes a window off the screen. Its program goes on, and the window manager forgets it. */
export function withdraw(display: Display, window: number) {
  display.tell(opcodes.unmap, 0, words(window))
  const event = [bytes(events.unmapped, 0), halves(0), words(display.root, window, 0), new Uint8Array(16)]
  sendEvent(display, display.root, hearing.structureBelow | (1 << 20), event)
}

/** Brings a window before the others and gives it the keys, as a person's wish: no window manager refuses that. */
export const activate = (display: Display, window: number) => askManager(display, window, '_NET_ACTIVE_WINDOW', 2)

/** Null while no window has the keys, or nobody manages them. */
export async function activeWindow(display: Display): Promise<number | null> {
  const found = await readProperty(display, display.root, '_NET_ACTIVE_WINDOW')
  return (found && packetOf(found.value).word(0)) || null
}

/** Which program a window says that it belongs to, by its class. */
export async function classOf(display: Display, window: number): Promise<string> {
  const found = await readProperty(display, window, 'WM_CLASS')
  return found ? packetOf(found.value).text(0, found.value.length).split('\0')[1]! : ''
}
