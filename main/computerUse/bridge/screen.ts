/**
 * The person's screen, with what an agent may see and press there. Windows are told apart by the process that the server
 * names. Before each press it is asked anew, with everybody else held up, so nothing can come in between.
 */
import { promisify } from 'node:util'
import { crc32, deflate } from 'node:zlib'
import { type Clock, pause } from '#core/clock.ts'
import { createSignal } from '#core/signal.ts'
import { pointerOf, pressedKeys, watchPerson } from '#core/x11/devices.ts'
import type { Display } from '#core/x11/display.ts'
import { alone as aloneOn, isKeyboardTaken } from '#core/x11/grabs.ts'
import { createHands } from '#core/x11/hands.ts'
import { pictureOf, watchPicture } from '#core/x11/pictures.ts'
import { makePng } from '#core/x11/png.ts'
import { createLentTyping, type Typing } from '#core/x11/typing.ts'
import { focusOf, knowsProcesses, processOf, seenWindows, type SeenWindow, windowsAt } from '#core/x11/whose.ts'
import { activate, activeWindow, readProperty, windowsIn } from '#core/x11/windows.ts'
import type { createPrograms, Program } from './programs.ts'

/** Which programs the conversation that acts may use. */
export type May = (program: Program) => boolean

export interface Shown extends SeenWindow {
  /** The program's own, inside the frame. */
  inner: number
  pid: number | null
  /** Null when it can't be known. */
  program: Program | null
}

export type PersonScreen = Awaited<ReturnType<typeof openPersonScreen>>

export interface PersonScreenNeeds {
  display: Display
  clock: Clock
  programs: ReturnType<typeof createPrograms>
}

/** Larger pictures cost more, and services make them smaller anyway. */
const largest = { width: 1280, height: 800 }
const grey = 0xff808080

/** How long a window may need until it has the keys. */
const untilInFront = 3000

const pack = promisify(deflate)

export async function openPersonScreen({ display, clock, programs }: PersonScreenNeeds) {
  const hands = await handsOn(display)
  if (!(await knowsProcesses(display))) throw new Error('This display doesn’t tell whose its windows are.')

  /** Where we have left the pointer; whoever moves it on is a person, be it from far away. */
  let left: { x: number; y: number } | null = null
  const person = createSignal()
  let isMoving = false
  await watchPerson(display, person.tell)

  /** Two conversations can be at it: whoever is done first would let the others in too early. */
  let before: Promise<unknown> = Promise.resolve()
  function alone<Result>(work: () => Promise<Result>): Promise<Result> {
    const done = before.then(() => aloneOn(display, work))
    before = done.catch(() => {})
    return done
  }

  async function programOf(window: number): Promise<Program | null> {
    const pid = await processOf(display, window)
    return pid === null ? null : programs.of(pid)
  }

  /** Which of these are windows of programs, and not what others have put around them. */
  const areManaged = (windows: readonly number[]) =>
    Promise.all(windows.map(async (window) => (await readProperty(display, window, 'WM_STATE')) !== null))

  /** A frame belongs to the window manager, and what it holds to a program. Of several, the highest is seen. */
  async function ownerOf(frame: number): Promise<{ window: number; program: Program } | null> {
    const inner = await windowsIn(display, frame).catch(() => [])
    const managed = await areManaged(inner)
    const window = inner.findLast((_, at) => managed[at]) ?? frame
    const program = await programOf(window)
    return program && { window, program }
  }

  /** All that would hear a press there has to be allowed: one program can hold the window of another. */
  async function checkPlace(may: May, x: number, y: number) {
    const chain = await windowsAt(display, x, y)
    const owner = chain.length ? await ownerOf(chain[0]!) : null
    const from = owner?.window === chain[0] ? 0 : (await areManaged(chain)).indexOf(true)
    // On the frame there are only windows of the window manager.
    const hearing = from < 0 ? [owner?.program ?? null] : await Promise.all(chain.slice(from).map(programOf))
    if (!hearing.length) check(may, null)
    for (const program of hearing) check(may, program)
  }

  /** What is typed goes to the window with the focus, unless another program has taken all keys. */
  async function checkKeys(may: May) {
    if (await isKeyboardTaken(display)) {
      const isWhole = ({ areas: [first], width, height }: SeenWindow) =>
        first?.width === width && first.height === height
      const top = (await seenWindows(display)).findLast((one) => !own.has(one.window) && isWhole(one))
      const owner = top?.isLoose ? await ownerOf(top.window) : null
      if (!owner || owner.program.refused || !may(owner.program)) {
        throw new Error('Another program has the keyboard for itself: the screen is locked, or asks for a password.')
      }
      return
    }
    const window = await focusOf(display)
    const { x, y } = await pointerOf(display)
    if (window === null) return checkPlace(may, x, y)
    check(may, (await ownerOf(window))?.program ?? null)
  }

  function check(may: May, program: Program | null) {
    if (!program) throw new Error('There is no program there that could be known for sure.')
    if (program.refused) throw new Error(program.refused)
    if (!may(program)) throw new Error(`That is ${program.name}, which you may not use. open asks the person for it.`)
  }

  /** Windows of ours that only show something. */
  const own = new Set<number>()

  const moveTo = (x: number, y: number) => {
    hands.move(x, y)
    left = { x, y }
  }

  /** With the pointer there, if the place is given. */
  const press = (may: May, at: readonly [number, number] | null, button: number, times: number) =>
    alone(async () => {
      const { x, y } = await pointerOf(display)
      await checkPlace(may, ...(at ?? ([x, y] as const)))
      if (at) moveTo(...at)
      for (let one = 0; one < times; one++) {
        hands.button(button, true)
        hands.button(button, false)
      }
    })

  async function drag(may: May, from: readonly [number, number], to: readonly [number, number], signal: AbortSignal) {
    await alone(async () => {
      await checkPlace(may, ...to)
      await checkPlace(may, ...from)
      moveTo(...from)
      hands.button(1, true)
    })
    isMoving = true
    // Nobody has to wrest the mouse from it.
    let isOver = false
    const off = person.on(() => (isOver = true))
    try {
      const steps = 12
      for (let step = 1; step <= steps && !signal.aborted && !isOver; step++) {
        await pause(clock, 16)
        const part = (axis: 0 | 1) => Math.round(from[axis] + ((to[axis] - from[axis]) * step) / steps)
        moveTo(part(0), part(1))
      }
      await pause(clock, 50)
      await alone(async () => {
        // What lies there now may have come meanwhile.
        const isStillThere = await checkPlace(may, ...to).then(
          () => true,
          () => false,
        )
        if (!isStillThere || signal.aborted || isOver) moveTo(...from)
        hands.button(1, false)
      })
    } finally {
      off()
      hands.button(1, false)
      isMoving = false
    }
  }

  /** Answers how what it has lent of the keyboard is given back. */
  async function withKeys(
    may: May,
    free: () => Promise<void>,
    work: (typing: Typing, pressing: (press: () => void) => Promise<void>) => unknown,
  ) {
    const typing = await createLentTyping(display, hands, clock)
    try {
      await work(typing, async (press) => {
        await free()
        await alone(async () => {
          await checkKeys(may)
          press()
        })
      })
      return typing.end
    } catch (error) {
      await typing.end()
      throw error
    }
  }

  /** The windows that are seen, the lowest first, each with its program. */
  async function look(): Promise<Shown[]> {
    const all = (await seenWindows(display)).filter(({ window }) => !own.has(window))
    return Promise.all(
      all.map(async (one) => {
        const owner = await ownerOf(one.window)
        const inner = owner?.window ?? one.window
        return { ...one, inner, program: owner?.program ?? null, pid: await processOf(display, inner) }
      }),
    )
  }

  /** All but the windows that it may see is grey. */
  async function picture(may: May) {
    const { width, height } = display
    const area = { x: 0, y: 0, width, height }
    const { pixels, windows } = await alone(async () => ({
      windows: await look(),
      pixels: await pictureOf(display, display.root, area),
    }))
    const seen = new Uint8Array(width * height)
    for (const { program, areas } of windows) {
      const shows = Number(program !== null && !program.refused && may(program))
      for (const one of areas) {
        const [from, to] = [Math.max(0, one.x), Math.min(width, one.x + one.width)]
        for (let y = Math.max(0, one.y); y < Math.min(height, one.y + one.height) && from < to; y++) {
          seen.fill(shows, y * width + from, y * width + to)
        }
      }
    }
    const colours = new Uint32Array(pixels.slice().buffer)
    for (let at = 0; at < colours.length; at++) if (!seen[at]) colours[at] = grey
    const small = scaled(colours, { width, height }, scale)
    return makePng(small, { pack: (bytes) => pack(bytes, { level: 4 }), checksum: crc32 })
  }

  const scale = Math.min(1, largest.width / display.width, largest.height / display.height)

  return {
    display,
    own,
    width: Math.round(display.width * scale),
    height: Math.round(display.height * scale),
    /** From a place in the pictures to one on the screen. */
    place: (x: number, y: number): [number, number] => [
      Math.min(display.width - 1, Math.round(x / scale)),
      Math.min(display.height - 1, Math.round(y / scale)),
    ],
    scale,
    ...{ look, picture, press, drag, withKeys },
    /** Completes once it has the keys: before, they would go to another one. Some never take them. */
    async forward(window: number) {
      await activate(display, window)
      const until = clock.elapsed() + untilInFront
      while ((await activeWindow(display)) !== window && clock.elapsed() < until) await pause(clock, 20)
    },
    onPerson: person.on,
    /** Programs far away move it as ours do, and only the pointer tells. */
    async comparePointer() {
      if (isMoving) return
      const before = left
      const { x, y } = await pointerOf(display)
      if (before && left === before && (x !== before.x || y !== before.y)) person.tell()
      if (left === before) left = { x, y }
    },
    /** Tells when the windows change that it may see. Others may never stand still. */
    async follow(may: May) {
      let changed = () => {}
      const seen = (await look()).filter(({ program }) => program && !program.refused && may(program))
      const watches = await Promise.all(
        seen.map(({ window }) => watchPicture(display, window, () => changed()).catch(() => null)),
      )
      return {
        /** Completes with the next change. */
        async next() {
          const news = new Promise<void>((done) => (changed = done))
          await Promise.all(watches.map((watch) => watch?.next().catch(() => {})))
          return news
        },
        end() {
          for (const watch of watches) watch?.end()
        },
      }
    },
    end: display.end,
  }
}

async function handsOn(display: Display) {
  const hands = await createHands(display)
  if (!hands) throw new Error('This display lets no program use others.')
  return hands
}

/** What a killed program has held stays pressed until somebody lets go. */
export async function letGoOfAll(display: Display) {
  const hands = await handsOn(display)
  const [keys, { buttons }] = await Promise.all([pressedKeys(display), pointerOf(display)])
  for (const key of keys) hands.key(key, false)
  for (const button of buttons) hands.button(button, false)
  // Sent, and done.
  await pointerOf(display)
}

/** The mean of what falls into each place. */
function scaled(from: Uint32Array, { width, height }: { width: number; height: number }, scale: number) {
  if (scale === 1) return { width, height, pixels: new Uint8Array(from.buffer) }
  const [wide, high] = [Math.round(width * scale), Math.round(height * scale)]
  const pixels = new Uint8Array(4 * wide * high)
  for (let y = 0; y < high; y++) {
    const [top, bottom] = [Math.floor(y / scale), Math.max(Math.floor(y / scale) + 1, Math.floor((y + 1) / scale))]
    for (let x = 0; x < wide; x++) {
      const [start, end] = [Math.floor(x / scale), Math.max(Math.floor(x / scale) + 1, Math.floor((x + 1) / scale))]
      let [blue, green, red, count] = [0, 0, 0, 0]
      for (let row = top; row < Math.min(bottom, height); row++) {
        for (let column = start; column < Math.min(end, width); column++, count++) {
          const colour = from[row * width + column]!
          blue += colour & 0xff
          green += (colour >>> 8) & 0xff
          red += (colour >>> 16) & 0xff
        }
      }
      pixels.set([blue / count, green / count, red / count], 4 * (y * wide + x))
    }
  }
  return { width: wide, height: high, pixels }
}
