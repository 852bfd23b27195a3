/** For tests: an Engine and a platform with conversations, behind the host of one page. */
import type { HostState } from '#core/records/hostState.ts'
import type { RequestEnvelope, RequestResult } from '#core/records/requests.ts'
import { createFakeHost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'

type Fields = Record<string, unknown>

interface FakeThread {
  /** As the list tells it. */
  listing: Fields & { id: string }
  items: Fields[]
  turns: Fields[]
  seq: number
}

/**
 * Seconds past 59 roll over, so `at(75)` is '2026-01-01T00:01:15.000Z'. Nothing here depends on
 * the real clock.
 */
const at = (seq: number) => new Date(Date.UTC(2026, 0, 1, 0, 0, seq)).toISOString()

export const message = (id: string, detail: string, more: Fields = {}) => ({
  ...{ id, turn_id: 'turn', kind: 'user_message', status: 'completed', detail },
  ...more,
})

/** What every window asks for at once, and there is none of. */
const empty: Fields = {
  '/v1/automations': [],
  '/v1/modes': { modes: [] },
  '/v1/permissions/rules': { status: 'ok', rules: [] },
}

export function createWorld() {
  const threads = new Map<string, FakeThread>()
  const world = {
    /** What the host shows in the window. Who asks about another folder gets no answer. */
    folder: '/work' as string | null,
    /** Shared conversations, as the platform lists them. */
    groups: [] as Fields[],
    /** Asked first; what it doesn't answer, the conversations do. */
    answer: (_line: string, _request: RequestEnvelope): RequestResult | Promise<RequestResult> | undefined => undefined,
    failures: [] as string[],

    /** The later one is the newer. */
    thread(id: string, listing: Fields = {}, items: Fields[] = []) {
      // `updated_at` counts the threads there are before this one: the first gets `at(0)`, the
      // second `at(1)`. `listing` is spread last and may replace it. `seq` starts at the number of
      // items, so with two items the first event told is number 3.
      const thread = {
        listing: { id, updated_at: at(threads.size), ...listing },
        items,
        turns: [] as Fields[],
        seq: items.length,
      }
      threads.set(id, thread)
      return thread
    },
    listing: (id: string) => threads.get(id)?.listing,
    remove: (id: string) => void threads.delete(id),
    line: (id: string) =>
      fake.lines.findLast(({ subscription, closed }) => !closed && 'id' in subscription && subscription.id === id),
    live: () =>
      fake.lines
        .filter(({ closed }) => !closed)
        .map(({ subscription }) => ('id' in subscription ? subscription.id : '')),

    /** Something happens in a thread, for everybody who follows it. */
    tell(id: string, event: string, payload: Fields, more: Fields = {}) {
      // The thread must have been added before. Its `seq` grows even while nobody is connected, so
      // a later whole read gives the new `latest_seq`. `items` stay as they are; a test that wants
      // the event in them has to put it there.
      const thread = threads.get(id)!
      thread.seq += 1
      const { seq } = thread
      const envelope = {
        seq,
        previous_seq: seq - 1,
        event,
        thread_id: id,
        turn_id: 'turn',
        timestamp: at(seq),
        payload,
      }
      // `more` goes over the envelope, so a test can send another `seq` or `previous_seq` and make
      // a gap. Without an open line the event reaches nobody.
      world.line(id)?.event({ ...envelope, ...more })
    },
    /** Time passes, and whoever has connected is told so. */
    async settle(ms = 0) {
      // What follows an opening may ask for further lines. Each round lets pending work run and
      // then opens what is new, and only after the last round does `ms` pass.
      for (let round = 0; round < 30; round++) {
        await fake.wait()
        for (const line of fake.lines.filter((line) => !line.closed && !opened.has(line))) {
          opened.add(line)
          line.open()
        }
      }
      await fake.wait(ms)
    },
  }
  const opened = new Set<object>()

  function list(query: URLSearchParams) {
    const ids = query.get('thread_ids')?.split(',')
    const search = query.get('search') ?? ''
    // A map keeps the order of insertion, so reversing it puts the latest thread first.
    const all = [...threads.values()]
      .map(({ listing }) => listing)
      .filter(({ title }) => String(title).includes(search))
      .reverse()
    // Named ids are answered without regard to the limit. Without ids the limit is needed: a
    // missing one becomes 0 and gives an empty list.
    return ok(ids ? all.filter(({ id }) => ids.includes(id)) : all.slice(0, Number(query.get('limit'))))
  }

  function answerEngine({ method, path, body }: RequestEnvelope): RequestResult {
    const [name = '', query] = path.split('?')
    if (name === '/v1/threads/summary' || (name === '/v1/threads' && method === 'GET'))
      return list(new URLSearchParams(query))
    if (name === '/v1/threads') {
      const id = `new-${threads.size}`
      world.thread(id)
      return ok({ thread: { id } })
    }
    // '/v1/threads/a/items/3' gives the id 'a' and 'items/3' below it. Any path of another form
    // leaves the id empty.
    const [, id = '', below] = /^\/v1\/threads\/([^/]+)(?:\/(.+))?$/.exec(name) ?? []
    const thread = threads.get(id)
    if (!thread) return name.startsWith('/v1/threads/') ? refusal(404) : ok(empty[name] ?? {})
    const { listing, items, turns, seq } = thread
    if (below === 'read') {
      // Unread unless the item named is the last one. It is written into the listing itself, so
      // the next list tells the same.
      const unread = (body as Fields).item_id !== items.at(-1)?.id
      listing.unread = unread
      return ok({ ok: true, unread })
    }
    return below ? ok({ thread_id: id }) : ok({ thread: listing, items, turns, latest_seq: seq })
  }

  const fake = createFakeHost((request, line) => {
    const { expectedWorkspace: expected } = request
    // A function, because `world.folder` may change while a promised answer is pending: that
    // answer is checked when it arrives. One that `answer` gives at once goes out unchecked.
    const isElsewhere = () => expected !== undefined && expected !== world.folder
    const changed = refusal(409, 'workspace_changed')
    const own = world.answer(line, request)
    if (own) return own instanceof Promise ? own.then((answer) => (isElsewhere() ? changed : answer)) : own
    if (isElsewhere()) return changed
    if (request.target === 'engine') return answerEngine(request)
    if (request.path === '/v1/threads/summary') return ok(world.groups)
    const group = world.groups.find(({ id }) => request.path.startsWith(`/v1/threads/${id}`))
    if (!group) return refusal(404)
    if (request.path.endsWith('/people')) return ok({ membershipRevision: 1, people: [] })
    return ok({ thread: group, membership: { role: 'owner', revision: 1 } })
  })

  const never = () => () => {}
  const host = {
    ...fake.host,
    noteFailure: async (_kind: string, detail: string) => void world.failures.push(detail),
    openFolder: async () => true,
    onAskKey: never,
    onAskConnect: never,
    browser: { onShow: never },
  }
  // Assigned onto `world` itself, not a copy: a test that sets `folder`, `groups` or `answer` on
  // the result changes what the functions above read.
  return Object.assign(world, { fake, host, clock: fake.clock })
}

export type World = ReturnType<typeof createWorld>

/**
 * `more` replaces whole top-level fields: an `engine` in it must bring all its parts.
 */
export const hostState = (more: Fields = {}, person: string | null = null, engine = 'ready'): HostState =>
  ({
    ...{ replay: false, workspace: '/work', updatedEngine: false, platform: true },
    engine: { state: engine, source: 'launched', commit: null, version: null, message: null },
    account: { signedIn: person !== null, person: person && { id: person, name: person, initials: '' } },
    ...more,
  }) as HostState
