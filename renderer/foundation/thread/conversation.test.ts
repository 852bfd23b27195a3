/** Whatever the Engine does, and wherever a page joins in: it shows the same conversation. */
import { expect, test } from 'vitest'
import { read } from '#core/records/open.ts'
import { ThreadSnapshot } from '#core/engine/conversation.ts'
import { EngineEvent } from '#renderer/foundation/wire/events.ts'
import { pendingQuestion } from './questions.ts'
import { asOneChange, initialThreadState } from './state.ts'
import { reduceThreadAction } from './store.ts'
import { frozen } from './testing/frozen.ts'
import { createRandomEngine, randomFrom } from './testing/randomEngine.ts'
import type { ThreadEntry, ThreadState } from './types.ts'

const fresh = initialThreadState({ threadId: 'thr_1' })
const seeds = Array.from({ length: 8 }, (_, at) => at + 1)

/**
 * It takes its arguments in the order that `reduce` hands them over, so a whole run of events
 * folds into a state with `events.reduce(hear, fresh)`.
 */
const hear = (state: ThreadState, event: EngineEvent) => reduceThreadAction(state, { type: 'engine', event })

const hydrate = (state: ThreadState, snapshot: ThreadSnapshot) =>
  reduceThreadAction(state, { type: 'hydrate', snapshot, runs: [] })

/** A conversation, and what the Engine answered to who asked for it whole after each event. */
function converse(seed: number, steps = 120) {
  const engine = createRandomEngine(randomFrom(seed))
  // Keyed by how many events there were when the snapshot was taken. A step that adds no event
  // replaces the snapshot under the same key, so one is left for each count that was seen.
  const snapshots = new Map([[0, engine.snapshot()]])
  // One round more than `steps`: with 120 steps, rounds 0 to 119 take a step and round 120 lets
  // the engine finish.
  for (let step = 0; step <= steps; step++) {
    if (step < steps) engine.step()
    else engine.finishStopping()
    snapshots.set(engine.events.length, engine.snapshot())
  }
  return {
    events: engine.events.map((event) => read(EngineEvent, event)!),
    snapshots: [...snapshots.values()].map((snapshot) => read(ThreadSnapshot, snapshot)!),
  }
}

/** What the Engine's word alone decides. */
function essence(state: ThreadState) {
  // Decided approvals and notices that aren't about a turn are left out, since pages may rightly
  // differ in them.
  const shown = (entry: ThreadEntry) => {
    if (entry.kind === 'approval') return state.approvals.get(entry.approvalId)?.state === 'waiting'
    if (entry.kind === 'notice') return entry.id.startsWith('notice:turn:')
    return ['person', 'reply', 'reasoning', 'tool'].includes(entry.kind)
  }
  return {
    // The item of a thought has the words with which it began or ended, not those that stream.
    entries: state.entries.all
      .filter(shown)
      .map((entry) => (entry.kind === 'reasoning' ? { ...entry, item: null } : entry)),
    // A turn that runs is told as it stood at that moment.
    turns: [...state.turns.values()].map(({ latestCallOutput, told, ...turn }) => ({
      ...turn,
      told: turn.id === state.activeTurnId ? null : told,
    })),
    active: state.activeTurnId,
    waiting: [...state.approvals.values()]
      .filter(({ state }) => state === 'waiting')
      .map(({ id, toolCallId, input }) => ({ id, toolCallId, input })),
    questions: [...state.userInputs.values()]
      .filter(({ closed }) => !closed)
      .map(({ id, turnId, questions }) => ({ id, turnId, questions })),
    asks: pendingQuestion(state)?.questionId,
  }
}

/** Compares texts, which is quick, and says what differs. */
function expectSame(state: ThreadState, whole: ThreadState, where: string) {
  // Equal texts settle it. Different texts may still mean equal values, for instance when keys
  // stand in another order, so `toEqual` has the last word.
  const [is, should] = [essence(state), essence(whole)]
  if (JSON.stringify(is) !== JSON.stringify(should)) expect(is, where).toEqual(should)
}

test('A page that joins or reads anew at any moment ends up like one that heard everything', () => {
  for (const seed of seeds) {
    const { events, snapshots } = converse(seed)
    // `states[n]` is the state after n events, with `fresh` at 0. The pages that read anew further
    // down rely on that index.
    const states = [fresh]
    for (const event of events) states.push(hear(states.at(-1)!, event))
    expectSame(
      asOneChange(() => events.reduce(hear, fresh)),
      states.at(-1)!,
      `seed ${seed}, at once`,
    )
    for (const snapshot of snapshots) {
      // Sequence numbers count from 1 without gaps, so `latest_seq` serves as an index: after 5,
      // `slice(5)` begins with event 6.
      const rest = events.slice(snapshot.latest_seq)
      const where = `seed ${seed}, after ${snapshot.latest_seq} of ${events.length}`
      expectSame(rest.reduce(hear, hydrate(fresh, snapshot)), states.at(-1)!, `${where}, joined`)
      // This page had heard exactly what the snapshot covers, so hydrating must neither lose nor
      // double any of it.
      expectSame(rest.reduce(hear, hydrate(states[snapshot.latest_seq]!, snapshot)), states.at(-1)!, `${where}, anew`)
    }
  }
})

test('No state is ever changed, whatever follows it', () => {
  for (const seed of seeds) {
    const { events, snapshots } = converse(seed)
    // Module code is strict, so writing to a frozen object throws and fails the test right here.
    // An `EntryList` can still make its array late, because freezing doesn't reach private fields.
    const last = events.reduce((state, event) => frozen(hear(state, frozen(event))), frozen(fresh))
    expect(() => hydrate(last, frozen(snapshots.at(-1)!)), `seed ${seed}`).not.toThrow()
  }
})

test('Each entry stands in the transcript once, and is found there', () => {
  for (const seed of seeds) {
    let state = fresh
    for (const event of converse(seed).events) {
      state = hear(state, event)
      const ids = state.entries.all.map(({ id }) => id)
      expect(new Set(ids).size, `seed ${seed}, event ${event.seq}`).toBe(ids.length)
      // It holds for an empty transcript too: there is no last id then, `placeOf` answers -1, and
      // that is 0 - 1.
      expect(state.entries.placeOf(ids.at(-1)!)).toBe(ids.length - 1)
    }
  }
})

test('What was heard before, and what nobody knows, changes nothing', () => {
  const { events } = converse(1)
  const state = events.reduce(hear, fresh)
  // `toBe` asks for the very same object, so a repeated event may not even make an equal copy.
  for (const event of events) expect(hear(state, event)).toBe(state)

  // The next number in line, so that these events aren't passed over as heard already. Each is
  // tried on the same `state`, not on the result of the one before.
  const seq = events.length + 1
  // Two of the unknown names are found on every plain object, so a careless lookup by name would
  // hit something. After them comes each known name once, with a text where its payload should be.
  const strange = [
    ...['no.such.event', '__proto__', 'constructor'].map((event) => ({ event, payload: {} })),
    ...new Set(events.map(({ event }) => event)),
  ].map((event) => (typeof event === 'string' ? { event, payload: 'broken' } : event))
  for (const event of strange) {
    const next = hear(state, { seq, thread_id: 'thr_1', ...event })
    for (const [key, value] of Object.entries(next)) {
      // An event that can't be used still counts as heard: `engineSeq` moves on, and every other
      // field keeps its identity.
      const same = key === 'engineSeq' ? seq : state[key as keyof ThreadState]
      expect(value, `${event.event} changed ${key}`).toBe(same)
    }
  }
})
