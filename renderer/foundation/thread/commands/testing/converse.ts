/** For tests: a conversation, the commands to it, and a host that answers as a test says. */
import type { RequestResult } from '#core/records/requests.ts'
import { createFakeHost, type FakeHost, ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { createThreadStore } from '#renderer/foundation/thread/store.ts'
import type { CommandOutcome, ThreadAction } from '#renderer/foundation/thread/types.ts'
import { EngineEvent } from '#renderer/foundation/wire/events.ts'
import { read } from '#core/records/open.ts'
import { type CommandOptions, createThreadCommands } from '#renderer/foundation/thread/commands/commands.ts'

export const turn = (id: string, more: object = {}) => ({ id, thread_id: 'thr_1', status: 'in_progress', ...more })

/** `shared`: the revision of the people, or null before it is known. */
export function converse({ shared, ...options }: { shared?: number | null } & Partial<CommandOptions> = {}) {
  // All parts share this one fake: the commands send through it, and tests read `sent` and move
  // its clock.
  const fake = createFakeHost()
  // Leaving `shared` out gives a local conversation. Null still gives a shared one, whose people
  // aren't known yet.
  const conversationId = shared === undefined ? null : 'c1'
  const store = createThreadStore({ threadId: 'thr_1', conversationId, me: 'ann' })
  const reloads: number[] = []
  const notices: (string | null)[] = []
  let keys = 0
  // The options come last, so a test can replace anything above; with its own `notify`, for
  // instance, `notices` stays empty.
  const commands = createThreadCommands({
    ...fake,
    store,
    reload: async () => void reloads.push(fake.clock.now()),
    // Keys count up from `vl-key-1` in each conversation, so tests can name them.
    mintKey: () => `vl-key-${++keys}`,
    notify: (text) => notices.push(text),
    ...options,
  })
  let seq = 0
  // Each event gets the next sequence number. `more` is spread last and may add or replace fields,
  // such as `item_id`.
  const tell = (event: string, payload: object, more: object = {}) => {
    const about = { seq: ++seq, event, thread_id: 'thr_1', turn_id: 't1' }
    store.dispatch({ type: 'engine', event: read(EngineEvent, { ...about, payload, ...more })! })
  }
  const setPeople = (membershipRevision: number) => {
    const snapshot = { thread: { id: 'thr_1' }, turns: [], items: [], latest_seq: seq, pending_approvals: [] }
    store.dispatch({ type: 'hydrate', snapshot, runs: [], membershipRevision } as ThreadAction)
  }
  // Tests the type, not the truth, because 0 is a known revision.
  if (typeof shared === 'number') setPeople(shared)
  return {
    ...fake,
    fake,
    store,
    commands,
    reloads,
    notices,
    tell,
    setPeople,
    begin: () => tell('turn.started', { turn: turn('t1') }),
    /** The outcome after all pauses. */
    async ends(outcome: Promise<CommandOutcome>) {
      // The command has already begun when its promise arrives here. Two minutes of fake time
      // outlast the one minute that a message may take.
      await fake.wait(120_000)
      return outcome
    },
  }
}

/** Answers in order; the last one stays. */
export const inTurn =
  (...answers: (RequestResult | 'refused')[]): FakeHost['answers'] =>
  async () => {
    // With `inTurn(lost, taken)`, the first request is lost and every later one is taken.
    const answer = answers.length > 1 ? answers.shift()! : answers[0]!
    if (answer === 'refused') throw new Error('Refused')
    return answer
  }

/**
 * Empty parts fall out: a sent turn `t1` without message or retry reads `sent | t1`.
 */
export const short = ({ kind, message, retry, ...more }: CommandOutcome) =>
  [kind, message, retry && 'again', ...Object.values(more)].filter(Boolean).join(' | ')

export const taken = ok({ turn: turn('t1') })

export const unconfirmed =
  'unconfirmed | Your message may not have sent. Check the session before sending again. | again'
export const notSent = 'not_sent | Not sent. Your message is still here.'
export const busy = 'busy | The vuzez is still working on the last message.'
