/**
 * A display of the X Window System, spoken to by itself: one connection, over a socket that the caller opens.
 *
 *   display.ts     the connection: requests, answers, events      windows.ts     finding, placing, showing them
 *   packets.ts     its bytes                                      keyboard.ts    which key is what, keys held everywhere
 *   cookies.ts     where it listens, signing in                   hands.ts       pointer and keys pressed by a program
 *   pictures.ts    what it shows, and when that changes           screens.ts     where the monitors are
 *   selections.ts  the clipboard                                  typing.ts      writing with its keys
 *   whose.ts       the programs behind its windows                grabs.ts       having it for oneself for a moment
 *   devices.ts     whether a person is at mouse and keys          words.ts       what stands there, for who can't see
 *   png.ts         a picture as a file
 */
import { createSignal, type Listen } from '#core/signal.ts'
import { joined } from '#core/web.ts'
import { cookieMethod, type DisplayPlace, displayPlace, findCookie } from './cookies.ts'
import { bytes, createCutter, halves, latin1, type Packet, padded } from './packets.ts'

/** A socket of Node fits. */
export interface Wire {
  write(bytes: Uint8Array): unknown
  destroy(): unknown
  on(event: 'data', hear: (bytes: Uint8Array) => void): unknown
  on(event: 'close', hear: () => void): unknown
  on(event: 'error', hear: (error: Error) => void): unknown
}

export interface DisplayNeeds {
  /** As DISPLAY names it. */
  name: string
  connect(place: DisplayPlace): Wire
  /** The person's file of cookies; null when there is none. */
  cookies: Uint8Array | null
  /** This computer's name, under which the cookies stand. */
  host: string
}

/** The server refused a request. */
export class Objection extends Error {
  readonly code: number
  constructor(code: number, request: number) {
    super(`The display refuses request ${request} (${code}).`)
    this.code = code
  }
}

export const objections = { window: 3, match: 8, access: 10 }

export interface Extension {
  /** The code of all its requests. */
  code: number
  firstEvent: number
}

export interface Display {
  readonly root: number
  readonly width: number
  readonly height: number
  /** The first and the last key that a keyboard can have here. */
  readonly keys: readonly [first: number, last: number]
  /** The largest request, in bytes. */
  readonly largest: number
  readonly ended: boolean
  /** Each thing that a request makes gets a number from its maker. */
  newId(): number
  /** Sends a request without an answer. All that is sent in one turn goes out in one piece. */
  tell(code: number, detail: number, ...body: Uint8Array[]): void
  /** The same, and completes when the server has done it. */
  carryOut(code: number, detail: number, ...body: Uint8Array[]): Promise<void>
  ask(code: number, detail: number, ...body: Uint8Array[]): Promise<Packet>
  atom(name: string): Promise<number>
  /** Null when this server hasn't got it. */
  extension(name: string): Promise<Extension | null>
  /** `kind` without the mark of those that a program has sent. */
  readonly onEvent: Listen<[kind: number, event: Packet]>
  readonly onEnd: Listen
  end(): void
}

interface Waiting {
  done(answer: Packet): void
  failed(error: Error): void
}

const gone = () => new Error('The display is gone.')

/** Rejects when there is no such display or it doesn't let us in. */
export async function openDisplay({ name, connect, cookies, host }: DisplayNeeds): Promise<Display> {
  const found = displayPlace(name)
  if (!found) throw new Error(`"${name}" names no display.`)
  const cookie = cookies && findCookie(cookies, host, found.number)
  const wire = connect(found.place)
  return new Promise((opened, refused) => {
    let display: ReturnType<typeof createDisplay> | null = null
    let problem = gone()
    const cut = createCutter(
      () => (display ? 32 : 8),
      (start) => {
        if (!display) return 8 + 4 * start.half(6)
        // Only answers and the events of some extensions are longer than the usual.
        return [1, 35].includes(start.byte(0)) ? 32 + 4 * start.word(4) : 32
      },
      (packet) => {
        if (display) return display.take(packet)
        if (packet.byte(0) === 1) {
          display = createDisplay(wire, packet)
          opened(display.display)
          return
        }
        problem = new Error(`The display lets nobody in: ${packet.text(8, packet.byte(1)).trim()}`)
        wire.destroy()
      },
    )
    wire.on('data', cut)
    wire.on('error', (error) => {
      problem = error
    })
    wire.on('close', () => {
      display?.close()
      refused(problem)
    })
    const [method, secret] = cookie ? [cookieMethod, cookie] : [latin1(''), latin1('')]
    const lengths = halves(11, 0, method.length, secret.length, 0)
    wire.write(joined([latin1('l\0'), lengths, ...[method, secret].flatMap(filled)]))
  })
}

const filled = (part: Uint8Array) => [part, new Uint8Array(padded(part.length) - part.length)]

const opcodes = { internAtom: 16, queryExtension: 98, getInputFocus: 43 }

function createDisplay(wire: Wire, welcome: Packet) {
  const [firstId, idMask] = [welcome.word(12), welcome.word(16)]
  /** After the maker's name and the picture formats comes the first screen. */
  const screen = 40 + padded(welcome.half(24)) + 8 * welcome.byte(29)
  const waiting = new Map<number, Waiting>()
  const event = createSignal<[number, Packet]>()
  const end = createSignal()
  const atoms = new Map<string, Promise<number>>()
  const extensions = new Map<string, Promise<Extension | null>>()
  let ids = 0
  let sent = 0
  let ended = false
  let unsent: Uint8Array[] = []

  /** Answers the number by which the server will speak of it. */
  function tell(code: number, detail: number, ...body: Uint8Array[]) {
    if (unsent.length === 0) void Promise.resolve().then(flush)
    const size = body.reduce((sum, { length }) => sum + length, 4)
    unsent.push(bytes(code, detail), halves(padded(size) / 4), ...body, new Uint8Array(padded(size) - size))
    sent = (sent + 1) & 0xffff
    return sent
  }

  function flush() {
    const all = joined(unsent)
    unsent = []
    if (!ended) wire.write(all)
  }

  const answerTo = (number: number) =>
    new Promise<Packet>((done, failed) => {
      if (ended) failed(gone())
      else waiting.set(number, { done, failed })
    })

  const ask: Display['ask'] = (...request) => answerTo(tell(...request))

  const kept = <Value>(known: Map<string, Promise<Value>>, name: string, find: () => Promise<Value>) => {
    const value = known.get(name) ?? find()
    known.set(name, value)
    return value
  }

  const display: Display = {
    root: welcome.word(screen),
    width: welcome.half(screen + 20),
    height: welcome.half(screen + 22),
    keys: [welcome.byte(34), welcome.byte(35)],
    largest: 4 * welcome.half(26),
    get ended() {
      return ended
    },
    newId: () => (firstId | (ids++ & idMask)) >>> 0,
    tell,
    async carryOut(...request) {
      const number = tell(...request)
      const refused = answerTo(number)
      // The server answers in order: what it hasn't refused before the next answer is done.
      await Promise.race([refused, ask(opcodes.getInputFocus, 0)])
      waiting.delete(number)
    },
    ask,
    atom: (name) =>
      kept(atoms, name, async () => {
        const answer = await ask(opcodes.internAtom, 0, halves(name.length, 0), latin1(name))
        return answer.word(8)
      }),
    extension: (name) =>
      kept(extensions, name, async () => {
        const answer = await ask(opcodes.queryExtension, 0, halves(name.length, 0), latin1(name))
        return answer.byte(8) ? { code: answer.byte(9), firstEvent: answer.byte(10) } : null
      }),
    onEvent: event.on,
    onEnd: end.on,
    end: () => void wire.destroy(),
  }

  return {
    display,
    take(packet: Packet) {
      const kind = packet.byte(0)
      if (kind > 1) return event.tell(kind & 0x7f, packet)
      const number = packet.half(2)
      const asked = waiting.get(number)
      waiting.delete(number)
      if (kind === 1) asked?.done(packet)
      else asked?.failed(new Objection(packet.byte(1), packet.byte(10)))
    },
    close() {
      ended = true
      for (const { failed } of waiting.values()) failed(gone())
      waiting.clear()
      end.tell()
    },
  }
}
