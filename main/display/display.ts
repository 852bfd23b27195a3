/**
 * The screen of the computer that the agent works on, for the pages that show it. The host speaks to the Engine until the
 * stream of pictures begins. From then on it hands on what comes, unread, and the page asks for each update.
 */
import type { Handlers } from '#core/channels/types.ts'
import type { Clock } from '#core/clock.ts'
import { record } from '#core/records/open.ts'
import { z } from '#core/schema.ts'
import type { Fence, RaiseFence } from '#main/bridge/fence.ts'
import { createAsk } from '#main/engine/ask.ts'
import type { Fetch } from '#main/engine/handshake.ts'
import { sendByFetch } from '#main/engine/send.ts'
import type { EngineConnection } from '#main/engine/view.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { createBytes } from './bytes.ts'
import { openSocket, type OpenSocket, type Socket } from './socket.ts'

export interface DisplayNeeds {
  clock: Clock
  fetch: Fetch
  uuid(): string
  fence: RaiseFence
  logError(context: string, error: unknown): void
  /** What stands for a real connection. */
  connect?: OpenSocket
}

/**
 * A window has one at most. `socket` is null until the connection stands. Aborting `controller`
 * ends the stream: its listeners clear the tables and tell the page.
 */
interface DisplayStream {
  id: string
  socket: Socket | null
  controller: AbortController
  /** From when the page asked for it. */
  before: Fence
}

const patience = 10_000
const largestAnswer = 65_536
const longestName = 4096

/**
 * Only `true` fits, so for a display that isn't available `askEngine` gives null, as it does for a
 * wrong answer.
 */
const Computer = record(() => ({ display: record(() => ({ available: z.literal(true) })) }))
const Ticket = record(() => ({ ticket: z.string().min(1) }))

const version = 'RFB 003.008\n'
const plain = 1

/** 32 bits a pixel, which arrive as red, green, blue and one that says nothing. */
const pixelFormat = Buffer.from([0, 0, 0, 0, 32, 24, 0, 1, 0, 255, 0, 255, 0, 255, 0, 8, 16, 0, 0, 0])

/** Pixels as they are, areas that have moved, and another size of the whole. */
const encodings = Buffer.alloc(16)
// A byte for the type, one that stays 0, the count 3 in two bytes, and three signed numbers at 4,
// 8 and 12, which fill the 16 bytes.
encodings.writeUInt8(2, 0)
encodings.writeUInt16BE(3, 2)
for (const [at, encoding] of [0, 1, -223].entries()) encodings.writeInt32BE(encoding, 4 + 4 * at)

/**
 * Bytes 2 to 5 are the corner where the area begins. They stay 0, so it begins at the top left.
 */
function askForUpdate(isIncremental: boolean, width: number, height: number) {
  const message = Buffer.alloc(10)
  message.set([3, Number(isIncremental)])
  message.writeUInt16BE(width, 6)
  message.writeUInt16BE(height, 8)
  return message
}

export function createDisplays(needs: DisplayNeeds) {
  const { clock, fetch, uuid, fence, logError, connect = openSocket } = needs
  const ask = createAsk(sendByFetch(fetch), clock)
  const streams = new Map<WindowContext, DisplayStream>()

  // The subscription is compared with the controller itself, so a stream also loses its right when
  // its entry was removed or replaced from elsewhere.
  const isCurrent = (window: WindowContext, { id, controller, before }: DisplayStream) =>
    !controller.signal.aborted &&
    streams.get(window)?.id === id &&
    window.subscriptions.get(id) === controller &&
    before.holds('page', 'folder', 'engine', 'connection')

  // For use after a wait, in which the window can have moved on. It aborts before it throws, so
  // the `catch` blocks find an aborted signal and log nothing: a change of owner is no error.
  function check(window: WindowContext, stream: DisplayStream) {
    if (isCurrent(window, stream)) return
    stream.controller.abort()
    throw new Error('display owner changed')
  }

  /** Null where it answers anything else. */
  async function askEngine<Shape extends z.ZodType>(
    { endpoint, token }: EngineConnection,
    { method, path, status, shape }: { method: string; path: string; status: number; shape: Shape },
    { signal }: AbortController,
  ): Promise<z.infer<Shape> | null> {
    const headers = { authorization: `Bearer ${token}` }
    const question = { method, headers, limitMs: patience, mostBytes: largestAnswer, signal }
    const reply = await ask(new URL(path, endpoint), question)
    // Another status and a body of another shape both give null; what `ask` throws goes on to the
    // caller.
    return reply.status === status ? (shape.safeParse(reply.body).data ?? null) : null
  }

  // Asks whether there is a display, gets a ticket, connects with it and starts `pump`. It answers
  // once the connection stands, before the greeting, so later failures reach the page as a frame
  // of kind `end`.
  async function openComputerDisplay(window: WindowContext) {
    // The abort takes the old stream out of both tables at once, before the new one enters.
    streams.get(window)?.controller.abort()
    const before = fence(window)
    const { connection } = before
    if (!connection || !before.holds('page')) return unavailable
    const controller = new AbortController()
    const stream: DisplayStream = { id: uuid(), socket: null, controller, before }
    const { id } = stream
    streams.set(window, stream)
    window.subscriptions.set(id, controller)
    controller.signal.addEventListener('abort', () => {
      // Compares the stream itself, so that a late abort can't remove a newer one of the same
      // window.
      if (streams.get(window) === stream) streams.delete(window)
      window.subscriptions.delete(id)
      stream.socket?.close()
    })
    try {
      const computer = { method: 'GET', path: '/v1/computer', status: 200, shape: Computer }
      if (!(await askEngine(connection, computer, controller))) return unavailable
      const tickets = { method: 'POST', path: '/v1/computer/display/tickets', status: 201, shape: Ticket }
      const given = await askEngine(connection, tickets, controller)
      if (!given) return unavailable
      check(window, stream)
      const address = new URL('/v1/computer/display', connection.endpoint)
      address.protocol = address.protocol === 'https:' ? 'wss:' : 'ws:'
      address.searchParams.set('ticket', given.ticket)
      // Kept before the next check, so that an abort from there on finds a socket to close.
      stream.socket = await connect(address.href)
      check(window, stream)
      // Not awaited, since the greeting can take any time; `pump` catches what goes wrong in it.
      void pump(window, stream, stream.socket)
      return { kind: 'open' as const, id }
    } catch (error) {
      if (!controller.signal.aborted) logError('computer display', error)
      return unavailable
    } finally {
      // Each way out without a socket must clear the entries that were made above.
      if (!stream.socket) controller.abort()
    }
  }

  async function pump(window: WindowContext, stream: DisplayStream, socket: Socket) {
    const { id, controller, before } = stream
    const { page } = window.window
    const bytes = createBytes()
    let isForwarding = false
    let hasEnded = false

    const forward = (data: Uint8Array) => page.push('vl:display-frame', { id, kind: 'data' }, data)
    function end() {
      // `end` aborts, and the abort calls `end` again, so the second call must do nothing.
      if (hasEnded) return
      hasEnded = true
      // Wakes a `take` that waits, which then throws. The abort follows before that error reaches
      // the `catch`, so an ordinary end isn't logged.
      bytes.end()
      controller.abort()
      // Only the page has to hold here: it is told of the end even when the folder or the Engine
      // changed.
      if (before.holds('page')) page.push('vl:display-frame', { id, kind: 'end' })
    }
    controller.signal.addEventListener('abort', end)
    socket.listen({
      heard(data) {
        // Asked for each message, since `check` no longer runs once the greeting is over.
        if (data === null || !isCurrent(window, stream)) controller.abort()
        else if (isForwarding) forward(data)
        else bytes.push(data)
      },
      ended: end,
    })
    // A signal that was aborted earlier doesn't fire for a listener added later, so `end` is
    // called by hand.
    if (controller.signal.aborted) return end()

    async function take(length: number) {
      const taken = await bytes.take(length)
      check(window, stream)
      return taken
    }
    try {
      if ((await take(version.length)).toString('latin1') !== version) throw new Error('display is not RFB 3.8')
      socket.send(Buffer.from(version))
      // One byte says how many kinds of security follow. With 0 the list is empty, and the next
      // line throws.
      const [count = 0] = await take(1)
      if (!(await take(count)).includes(plain)) throw new Error('display offers no plain security')
      socket.send(Buffer.from([plain]))
      if ((await take(4)).readUInt32BE() !== 0) throw new Error('display refused the handshake')
      const shared = 1
      socket.send(Buffer.from([shared]))
      // Width at 0, height at 2, 16 bytes about pixels, and the length of the name at 20.
      const welcome = await take(24)
      const nameLength = welcome.readUInt32BE(20)
      if (nameLength > longestName) throw new Error('display name too long')
      // The name isn't used, but it has to be taken out, or its bytes would be handed on as
      // pictures.
      await take(nameLength)
      socket.send(pixelFormat)
      socket.send(encodings)
      // The page learns the size before any picture: 2 x 1 comes as 00 02 00 01.
      forward(welcome.subarray(0, 4))
      // No wait stands between this line and the last held piece, so no new message can get ahead
      // of bytes that came before it.
      isForwarding = true
      for (const chunk of bytes.drain()) forward(chunk)
      // The first request is for the whole picture. Later ones come from the page by
      // `vl:display-more` and ask for changes only.
      socket.send(askForUpdate(false, welcome.readUInt16BE(0), welcome.readUInt16BE(2)))
    } catch (error) {
      if (!controller.signal.aborted) logError('computer display', error)
      controller.abort()
    }
  }

  // The id of an earlier stream gives null, so a late call from the page can't touch the newer
  // one.
  const streamOf = (window: WindowContext, id: string) => {
    const stream = streams.get(window)
    return stream?.id === id ? stream : null
  }

  return {
    handlers: {
      'vl:display-open': openComputerDisplay,
      'vl:display-more'(window, id, width, height) {
        const stream = streamOf(window, id)
        if (!stream) return
        if (isCurrent(window, stream)) stream.socket?.send(askForUpdate(true, width, height))
        else stream.controller.abort()
      },
      'vl:display-close': (window, id) => streamOf(window, id)?.controller.abort(),
    } satisfies Partial<Handlers<WindowContext>>,
  }
}

const unavailable = { kind: 'unavailable' as const }
