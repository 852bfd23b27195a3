/**
 * The host's end of the wire to one page. Who speaks is known from the script context that the browser names with each
 * message, never from the message: only the main frame's own world is heard.
 */
import { mostSaid } from '#core/bridge/port.ts'
import { type Clock, pause } from '#core/clock.ts'
import { createSignal, type Listen } from '#core/signal.ts'
import type { Session } from '#desktop/chromium/pipe/connection.ts'
import type { Parked } from './parked.ts'

/** How long a document may take to come. */
const patience = 10_000

/** Above this many characters the way beside the wire is the faster one. */
const parkFrom = 60_000

/** So much of what a page has laid aside is read at once. Between two pieces other pages are heard. */
const pieceBytes = 262_144

/** So many pushes wait at most for a page that is busy. */
const mostTogether = 50

const pictureMs = 16

/** With more characters than this on their way a page has no room. */
const mostUnheard = 8_388_608

/** The page's end of the wire, in one document. */
interface End {
  object: string
  world: number
  /** How much of what it said waits to be heard, and the last of it. */
  behind: number
  last: Promise<void>
  /** How many calls it hasn't answered yet, and what is kept for it meanwhile. */
  busy: number
  unsaid: string[]
  /** How many characters are on their way to it. */
  unheard: number
}

type Said = [kind: string, ...rest: unknown[]]

export interface Asked {
  channel: string
  values: unknown[]
  answer(value: unknown): void
  refuse(message: string): void
}

export interface Wire {
  push(channel: string, values: unknown[]): void
  room(): Promise<void>
  /** Milliseconds since a trusted press; rejects when there is no page to say so. */
  sincePress(): Promise<number>
  /** While this is on, the page may be left without a question: it is the host that takes it elsewhere. */
  allowLeaving(allowed: boolean): Promise<unknown>
  /** Makes a key of a frame one of the element that holds the frame. */
  passKey(element: string, key: unknown): void
  readonly onAsked: Listen<[asked: Asked]>
  readonly onTold: Listen<[channel: string, values: unknown[]]>
  /** What the first script itself reports. */
  readonly onShell: Listen<[what: string, values: unknown[]]>
  /** The page of a new document can be spoken to. */
  readonly onReady: Listen
  /** The world in which the page's code runs; between two documents it waits for the next one. */
  world(): Promise<number>
}

export interface WireNeeds {
  clock: Clock
  session: Session
  /** The function in the page that sends, and the word by which its first script is known. */
  binding: string
  secret: string
  page: object
  parked: Parked
  isMain(context: number): boolean
}

export function createWire({ clock, session, binding, secret, page, parked, isMain }: WireNeeds): Wire {
  const asked = createSignal<[Asked]>()
  const told = createSignal<[string, unknown[]]>()
  const shell = createSignal<[string, unknown[]]>()
  const ready = createSignal()
  /** A page has heard something, or is gone. */
  const moved = createSignal()
  // Another object for every document: an answer for the old one must not reach the new one.
  let ends: End | null = null

  session.on('Runtime.consoleAPICalled', ({ type, args, executionContextId }) => {
    if (type !== 'debug' || args[0]?.value !== secret || !isMain(executionContextId) || !args[1]?.objectId) return
    const calm = { behind: 0, last: Promise.resolve(), busy: 0, unsaid: [], unheard: 0 }
    const these: End = { object: args[1].objectId, world: executionContextId, ...calm }
    ends = these
    // The page lets go of everything that it has logged when it clears its console; under another name this stays.
    void call(these, 'function () { return this }', [], { objectGroup: 'wire' }).then(
      ({ objectId }) => {
        if (objectId) these.object = objectId
      },
      () => {},
    )
    ready.tell()
  })
  session.on('Runtime.executionContextsCleared', () => {
    ends = null
    moved.tell()
  })
  session.onEnded(moved.tell)

  async function call(
    to: End | null,
    source: string,
    values: ({ value: unknown } | { objectId: string })[],
    options: { returnByValue?: boolean; objectGroup?: string } = {},
  ) {
    if (!to || to !== ends) throw new Error('The page is not there.')
    const { result } = await session.send('Runtime.callFunctionOn', {
      objectId: to.object,
      functionDeclaration: source,
      arguments: values,
      silent: true,
      ...options,
    })
    return result
  }

  function textOf(to: End, kind: string, about: string | number, values: unknown[]): string {
    const bytes = kind === 'push' ? values.at(-1) : null
    if (bytes instanceof Uint8Array) {
      const rest = values.slice(0, -1)
      const way = bytes.length > parkFrom ? { path: park(to, bytes) } : { text: Buffer.from(bytes).toString('base64') }
      return JSON.stringify(['bytes', about, [rest, way]])
    }
    const body = JSON.stringify(values)
    return body.length > parkFrom
      ? JSON.stringify(['parked', about, [kind, park(to, body)]])
      : `["${kind}",${JSON.stringify(about)},${body}]`
  }

  function say(to: End | null, kind: string, about: string | number, values: unknown[]) {
    if (!to || to !== ends) return
    const text = textOf(to, kind, about, values)
    to.unsaid.push(text)
    to.unheard += text.length
    // A call costs the page more than the word of a reply that it carries. What comes while the page is busy goes together.
    if (kind !== 'push' || to.busy === 0 || to.unsaid.length >= mostTogether) sayAll(to)
  }

  function park(to: End, body: string | Uint8Array) {
    const size = body.length
    to.unheard += size
    return parked.park(page, body, () => hasHeard(to, size))
  }

  function hasHeard(to: End, size: number) {
    to.unheard -= size
    moved.tell()
  }

  function sayAll(to: End) {
    to.busy++
    const done = () => {
      to.busy--
      hasHeard(to, size)
      if (to.unsaid.length > 0) sayAll(to)
    }
    const texts = to.unsaid.splice(0)
    const size = texts.reduce((sum, { length }) => sum + length, 0)
    // Where they come thick and fast, the page couldn't show them more often than once a picture anyway.
    const rested = texts.length > 1 ? pause(clock, pictureMs) : null
    const heard = call(to, 'function (texts) { for (const text of texts) this.receive(text) }', [{ value: texts }])
    void Promise.allSettled([heard, rested]).then(done)
  }

  async function pathOf(id: unknown): Promise<string> {
    const file = await call(ends, 'function (id) { return this.file(id) }', [{ value: id }])
    if (!file.objectId) return ''
    const { path } = await session.send('DOM.getFileInfo', { objectId: file.objectId })
    session.tell('Runtime.releaseObject', { objectId: file.objectId })
    return path
  }

  function hear(from: End | null, [kind, ...rest]: Said) {
    if (kind === 'tell') return told.tell(rest[0] as string, rest.slice(1))
    const id = rest[0] as number
    const answer = (value: unknown) => say(from, 'answer', id, value === undefined ? [] : [value])
    if (kind === 'path') return void pathOf(rest[1]).then(answer, () => answer(''))
    const refuse = (message: string) => say(from, 'refusal', id, [message])
    asked.tell({ channel: rest[1] as string, values: rest.slice(2), answer, refuse })
  }

  async function readAside(from: End, id: number): Promise<Said> {
    const wanted = { value: JSON.stringify(['aside', id]) }
    const { objectId = '' } = await call(from, 'function (text) { return this.receive(text) }', [wanted])
    const { uuid } = await session.send('IO.resolveBlob', { objectId })
    const handle = `blob:${uuid}`
    const decoder = new TextDecoder()
    let text = ''
    try {
      for (let ended = false; !ended; ) {
        const { data, base64Encoded, eof } = await session.send('IO.read', { handle, size: pieceBytes })
        text += decoder.decode(Buffer.from(data, base64Encoded ? 'base64' : 'utf8'), { stream: true })
        if (text.length > mostSaid) throw new Error('More than a page may say at once')
        ended = eof
      }
    } finally {
      session.tell('IO.close', { handle })
      session.tell('Runtime.releaseObject', { objectId })
    }
    return JSON.parse(text)
  }

  /** What a page says after something large waits until that was read, so that the page is heard in order. */
  function hearInTurn(from: End, next: () => Said | Promise<Said | void>) {
    from.behind++
    from.last = from.last.then(async () => {
      const said = await next()
      // By now another document may be there, and this must not pass for its word.
      if (said && from === ends) hear(from, said)
      from.behind--
    })
  }

  session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
    if (name !== binding || !isMain(executionContextId)) return
    const from = ends
    const said = JSON.parse(payload) as Said
    const [kind, ...rest] = said
    // Keys and menus don't wait for anything.
    if (kind === 'shell') shell.tell(rest[0] as string, rest.slice(1))
    else if (from && kind === 'aside') {
      const id = rest[0] as number
      const lost = () => say(from, 'refusal', id, ['The host could not read this.'])
      hearInTurn(from, () => readAside(from, id).catch(lost))
    } else if (from && from.behind > 0) hearInTurn(from, () => said)
    else hear(from, said)
  })

  return {
    push: (channel, values) => say(ends, 'push', channel, values),
    async room() {
      const to = ends
      while (to && to === ends && !session.ended && to.unheard > mostUnheard) {
        await new Promise<void>((done) => {
          const off = moved.on(() => {
            off()
            done()
          })
        })
      }
    },
    sincePress: async () =>
      (await call(ends, 'function () { return this.sincePress() }', [], { returnByValue: true })).value as number,
    allowLeaving: (allowed) => call(ends, 'function (allowed) { this.allowLeaving(allowed) }', [{ value: allowed }]),
    passKey(element, key) {
      call(ends, 'function (element, key) { this.passOn(element, key) }', [
        { objectId: element },
        { value: key },
      ]).catch(() => {})
    },
    onAsked: asked.on,
    onTold: told.on,
    onShell: shell.on,
    onReady: ready.on,
    async world() {
      if (!ends) {
        await new Promise<void>((done) => {
          const offs = [ready.on(end), session.onEnded(end), clock.after(patience, end)]
          function end() {
            for (const off of offs) off()
            done()
          }
        })
      }
      if (!ends) throw new Error('The page shows no document.')
      return ends.world
    },
  }
}
