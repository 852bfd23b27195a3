/*
 * Drives the displays of one window through whole conversations, with a fetch, a socket and a
 * fence that live in memory. `start` builds them and records what was pushed to the page, sent
 * over the socket and logged. `say` then plays the other side, message by message, on the newest
 * socket, so a display has to be opened first. Pushes are written as id, kind and bytes in hex,
 * which lets a test compare plain lists.
 */
import { expect, test } from 'vitest'
import { systemClock } from '#core/clock.ts'
import type { Fence } from '#main/bridge/fence.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { createDisplays } from './display.ts'

/**
 * The timer fires after the promise steps that are already under way, so by then the handshake has
 * gone as far as its bytes allow.
 */
const settled = () => new Promise((done) => setTimeout(done))

function start({ available = true } = {}) {
  const pushed: string[] = []
  const errors: string[] = []
  const sent: Buffer[] = []
  const sockets: { heard(bytes: Uint8Array | null): void; ended(): void }[] = []
  const push = (_: string, { id, kind }: { id: string; kind: string }, data?: Uint8Array) =>
    void pushed.push(`${id} ${kind}${data ? ` ${Buffer.from(data).toString('hex')}` : ''}`)
  const window = { window: { page: { push } }, subscriptions: new Map() } as unknown as WindowContext
  const holds = { connection: true }
  const endpoint = new URL('http://127.0.0.1:7')
  let ids = 0
  const { handlers } = createDisplays({
    clock: systemClock,
    uuid: () => `d${++ids}`,
    fence: () =>
      ({
        connection: { endpoint, token: 't' },
        // The page, the folder and the Engine hold throughout; only the connection can be taken
        // away by a test.
        holds: (...things: string[]) => holds.connection || !things.includes('connection'),
      }) as unknown as Fence,
    logError: (_, error) => void errors.push((error as Error).message),
    fetch: async (_, options) =>
      options?.method === 'POST'
        ? Response.json({ ticket: 'once' }, { status: 201 })
        : Response.json({ display: { available } }),
    async connect(address) {
      expect(address).toBe('ws://127.0.0.1:7/v1/computer/display?ticket=once')
      return {
        send: (bytes) => void sent.push(Buffer.from(bytes)),
        close: () => sockets.at(-1)?.ended(),
        listen: (listener) => void sockets.push(listener),
      }
    },
  })
  const say = async (...messages: (string | number[])[]) => {
    for (const message of messages) sockets.at(-1)!.heard(Buffer.from(message as string))
    await settled()
  }
  return { window, handlers, say, pushed, errors, sent, holds }
}

/** A screen of 2 x 1, whose name is so long. */
const welcome = (nameLength = 0) => {
  const bytes = Buffer.alloc(24)
  bytes.writeUInt16BE(2, 0)
  bytes.writeUInt16BE(1, 2)
  bytes.writeUInt32BE(nameLength, 20)
  return bytes
}
/**
 * The version, then two kinds of security of which 1 is the plain one, then four zero bytes for
 * accepted.
 */
const hello = ['RFB 003.008\n', [2, 2, 1], [0, 0, 0, 0]]

test('hands on what comes after the greeting, and asks for more when the page does', async () => {
  const { window, handlers, say, pushed, sent, holds } = start()
  expect(await handlers['vl:display-open'](window)).toEqual({ kind: 'open', id: 'd1' })
  // The first picture can come with the end of the greeting.
  await say(...hello, [...welcome(4096), ...Buffer.alloc(4096), 7, 8])
  await say([9])
  // The size of 2 x 1 comes first, as four bytes. The 4096 bytes of the name are left out, and the
  // 7 and 8 behind them in the same message come as a piece of their own.
  expect(pushed).toEqual(['d1 data 00020001', 'd1 data 0708', 'd1 data 09'])
  expect(sent.at(-1)).toEqual(Buffer.from([3, 0, 0, 0, 0, 0, 0, 2, 0, 1]))
  handlers['vl:display-more'](window, 'd1', 5, 6)
  handlers['vl:display-more'](window, 'd0', 9, 9)
  // The 1 asks for changes only. The request for `d0`, which isn't open, sent nothing, or 9 and 9
  // would stand here.
  expect(sent.at(-1)).toEqual(Buffer.from([3, 1, 0, 0, 0, 0, 0, 5, 0, 6]))

  await handlers['vl:display-open'](window)
  expect(pushed.splice(3)).toEqual(['d1 end'])
  // Opening again has already ended `d1`, so this late close must leave `d2` alone.
  handlers['vl:display-close'](window, 'd1')
  await say(...hello, [...welcome()])
  // The Engine has another key by now.
  holds.connection = false
  // This byte isn't handed on: the stream ends instead, and the page, which still holds, is told.
  await say([1])
  expect(pushed.splice(3)).toEqual(['d2 data 00020001', 'd2 end'])
  expect(window.subscriptions.size).toBe(0)
})

test.each([
  ['display is not RFB 3.8', ['RFB 003.003\n']],
  ['display offers no plain security', ['RFB 003.008\n', [1, 2]]],
  ['display refused the handshake', ['RFB 003.008\n', [1, 1], [0, 0, 0, 1]]],
  ['display name too long', [...hello, [...welcome(4097)]]],
])('%s', async (message, said) => {
  const { window, handlers, say, pushed, errors } = start()
  await handlers['vl:display-open'](window)
  await say(...said)
  // Opening had succeeded before the greeting was read, so the failure is logged once and reaches
  // the page as an end.
  expect([errors, pushed]).toEqual([[message], ['d1 end']])
})

test('is not there while the agent uses no screen', async () => {
  const { window, handlers, pushed } = start({ available: false })
  expect(await handlers['vl:display-open'](window)).toEqual({ kind: 'unavailable' })
  expect([pushed, window.subscriptions.size]).toEqual([[], 0])
})
