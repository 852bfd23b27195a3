/*
 * Runs both transports without an emulator or a server: a sink writes down what it is given, and
 * fakes record the requests. The sink calls `shown` at once, so a replay counts as drawn the
 * moment it arrives. `openEngineTerminal` returns only after the first, empty read, because input
 * sent sooner would be dropped. The last case needs none of this and compares two lists directly.
 */
import { expect, it, onTestFinished } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import type { TerminalEvent } from '#core/records/terminals.ts'
import { createFakeHost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { EngineTerminalTransport } from './engine.ts'
import { reconcileEngineTerminals } from './listing.ts'
import { LocalTerminalTransport, type LocalTerminals } from './local.ts'

const size = { cols: 80, rows: 24 }

function createSink() {
  const heard: string[] = []
  const sink = {
    write(output: string | Uint8Array, shown?: () => void) {
      heard.push(typeof output === 'string' ? output : new TextDecoder().decode(output))
      shown?.()
    },
    replay(output: string, _: typeof size, shown: () => void) {
      sink.write(output, shown)
    },
    gone: (text: string | null) => void heard.push(`gone ${text}`),
    trimmed: () => void heard.push('trimmed'),
  }
  return { heard, sink }
}

it('what a shell writes while the page attaches comes after what it wrote before, and is confirmed in large steps', async () => {
  const { heard, sink } = createSink()
  const acks: number[] = []
  let tell = (_: TerminalEvent) => {}
  const api = {
    onEvent(listener: typeof tell) {
      tell = listener
      return () => {}
    },
    async attach() {
      // Comes before the answer to `attach`, so the transport has to hold "new" back until "old"
      // has been handed over.
      tell({ id: 'a', kind: 'data', data: 'new' })
      return { replay: 'old', size, running: true, trimmed: true }
    },
    ack: async (_: string, count: number) => void acks.push(count),
    resize: async () => {},
  } as Partial<LocalTerminals> as LocalTerminals
  LocalTerminalTransport(api, 'a', { end: async () => true }).open(sink, size)
  await expect.poll(() => heard).toEqual(['trimmed', 'old', 'new'])
  // Together with the 3 characters of "new" this makes 32,767, one short of a confirmation; the
  // single x completes 32,768. The replay doesn't count.
  tell({ id: 'a', kind: 'data', data: 'x'.repeat(32_764) })
  expect(acks).toEqual([])
  tell({ id: 'a', kind: 'data', data: 'x' })
  expect(acks).toEqual([32_768])
})

it('a shell never waits for a window that nobody sees, and the window catches up once it is seen', async () => {
  const { heard, sink } = createSink()
  const log: string[] = []
  let tell = (_: TerminalEvent) => {}
  const api = {
    onEvent(listener: typeof tell) {
      tell = listener
      return () => {}
    },
    async attach() {
      log.push('attach')
      // The log already holds this attach. The second one follows an attach and a detach, so its
      // replay bears the number 3.
      return { replay: `replay ${log.length}`, size, running: true, trimmed: false }
    },
    detach: async () => void log.push('detach'),
    resize: async () => {},
  } as Partial<LocalTerminals> as LocalTerminals
  const show = (isShown: boolean) => {
    // A property on `document` itself covers the inherited one; deleting it afterwards brings the
    // real value back.
    Object.defineProperty(document, 'hidden', { configurable: true, value: !isShown })
    document.dispatchEvent(new Event('visibilitychange'))
  }
  onTestFinished(() => void Reflect.deleteProperty(document, 'hidden'))
  LocalTerminalTransport(api, 'a', { end: async () => true }).open(sink, size)
  await expect.poll(() => heard).toEqual(['replay 1'])
  show(false)
  // Nothing was written while it was hidden, so the shell was never let go and no second attach
  // follows.
  show(true)
  show(false)
  // The first piece makes the transport detach, the second finds that under way: one detach, and
  // neither is drawn.
  for (const data of ['one', 'two']) tell({ id: 'a', kind: 'data', data })
  expect(log).toEqual(['attach', 'detach'])
  show(true)
  // "one" and "two" never reach the sink; the new replay stands in for them.
  await expect.poll(() => heard).toEqual(['replay 1', 'replay 3'])
})

/** A terminal of the agent's that has written nothing yet, and how its Engine takes what is typed. */
async function openEngineTerminal(answer: () => ReturnType<typeof ok> | Promise<ReturnType<typeof ok>>) {
  const clock = createTestClock()
  const typed: string[] = []
  const sizes: unknown[] = []
  const notices: (string | null)[] = []
  const host = createFakeHost(({ method, path, body }) => {
    // Answered before the other POSTs, so that `typed` holds input alone.
    if (path.endsWith('/resize')) {
      sizes.push(body)
      return ok()
    }
    if (method === 'POST') {
      typed.push((body as { data: string }).data)
      return answer()
    }
    const none = { offset: 0, next_cursor: 0, gap: false, encoding: 'base64', data: '' }
    return ok({ ...none, terminal_id: 't', running: true, exit_code: null })
  })
  const scope = { api: host.host, threadId: 'thread', workspace: '/work' }
  const handlers = { notice: (text: string | null) => void notices.push(text), lost: () => void notices.push('lost') }
  const terminal = EngineTerminalTransport(scope, 't', handlers, clock)
  const { sink, heard } = createSink()
  terminal.open(sink, size)
  // The empty string is the replay of a terminal without output; with it drawn, input is open.
  await expect.poll(() => heard).toEqual([''])
  return { terminal, typed, sizes, notices, clock }
}

it('programs in the agent’s terminal learn how much room there is, also when that never changes', async () => {
  const { clock, sizes } = await openEngineTerminal(() => ok())
  // No call to `resize` is needed: `open` has asked for it, and it goes out after 200 ms.
  await clock.advance(200)
  expect(sizes).toEqual([{ cols: 80, rows: 24 }])
})

it('an interrupt travels alone and in its order; all else that waits goes together', async () => {
  const written = ok({ terminal_id: 't', written: 1 })
  const { terminal, typed } = await openEngineTerminal(() => written)
  // "a" leaves at once. The rest queues up during its request, so b joins c up to the interrupt,
  // and d joins e behind it.
  for (const text of ['a', 'b', 'c\u0003d', 'e']) terminal.input(text)
  await expect.poll(() => typed).toEqual(['a', 'bc', '\u0003', 'de'])
})

it('what is refused is never typed again', async () => {
  const { terminal, typed, notices } = await openEngineTerminal(() => refusal(403, 'thread_shell_disabled'))
  terminal.input('rm')
  // Still waits in the queue when "rm" is refused, and is dropped along with it.
  terminal.input(' -r x')
  await expect.poll(() => notices).toEqual(['Commands are turned off for this session.'])
  expect(typed).toEqual(['rm'])
})

it('a terminal that is gone is followed by the new one of its name; another Engine has all new ones', () => {
  const tab = (id: string, name: string) => ({ id, name, running: true, lost: null })
  const before = { instance: '1', tabs: [tab('a', 'Agent'), tab('b', 'Agent 2'), tab('c', 'Agent 3')] }
  const now = { instance: '1', tabs: [tab('b', 'Agent 2'), tab('d', 'Agent'), tab('e', 'Agent 4')] }
  const { view, restarted } = reconcileEngineTerminals(before, null, now)
  const told = view.tabs.map(({ id, lost }) => `${id} ${lost && typeof lost === 'object' ? lost.replacement.id : lost}`)
  // "d" has the name of the lost "a", so it is told as its replacement and gets no place of its
  // own. "c" has no follower, and "e" is new and comes last.
  expect([told, restarted]).toEqual([['a d', 'b null', 'c missing', 'e null'], false])
  // Without an earlier view the remembered instance decides: "1" against "2" is a restart.
  expect(reconcileEngineTerminals(null, '1', { ...now, instance: '2' }).restarted).toBe(true)
})
