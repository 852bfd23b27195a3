/*
 * Follows jobs through the three steps that lead to the screen: aggregateVuzez chooses what to
 * speak of, debounceVuzezJobs withholds what passes too quickly, and holdVuzezLook with
 * presentVuzezLook keeps a look up and lets it settle. Each step is tested by itself, with times
 * handed in as plain numbers, so no timers run. The builders below make jobs that differ from a
 * quiet one in just the fields that matter.
 */
import { describe, expect, test } from 'vitest'
import type { VuzezJob } from '#core/vuzez/job.ts'
import { type DebounceMemory, debounceVuzezJobs } from './debounce.ts'
import { holdVuzezLook, presentVuzezLook, type VuzezHold } from './hold.ts'
import { aggregateVuzez, type LookOptions, needRowKey } from './look.ts'

/**
 * A quiet local conversation with a title. `more` is spread last, so it overrides the rest.
 */
const job = (id: string, more: Partial<VuzezJob> = {}): VuzezJob => ({
  ...{ id, cloud: false, home: false, title: `Job ${id}`, folder: null, state: 'resting', act: 'rest', kind: null },
  ...{ agents: 0, spans: [], failed: null, need: null, outcome: null, seq: 1, live: true },
  ...more,
})
const running = (id: string, more: Partial<VuzezJob> = {}) =>
  job(id, { state: 'running', act: 'busy', kind: 'thinking', ...more })
/**
 * A `since` of null stands for a need of unknown age.
 */
const needing = (id: string, since: number | null = 1, more: Partial<VuzezJob> = {}) => {
  const need = { what: 'approve a command', approvalId: `ask ${id}`, questionId: null, agentKey: null, since }
  return job(id, { state: 'needs_you', act: 'needs', need, ...more })
}
/**
 * The state stays resting, so what is shown comes from the outcome alone; the token "end a"
 * returns later as the turn.
 */
const ended = (id: string, kind: 'ready' | 'failed', at = 1) =>
  job(id, { outcome: { kind, token: `end ${id}`, reason: null, at, seq: 1 } })

/**
 * By default no ending counts as seen and no conversation is in view.
 */
const look = (jobs: VuzezJob[], options: Partial<LookOptions> = {}) =>
  aggregateVuzez(jobs, { name: 'Otto', inView: null, seen: () => false, ...options })

describe('The Vuzez speaks of what matters most', () => {
  // The third column joins state, act, mark and kind; the fourth is the id of the job that opens,
  // or else the kind of target. Where three have ended, the ready one at 9 is the latest, but
  // failure is more urgent, and of the two failures the one at 2 beats the one at 1. A job that
  // needs the person without naming a need is told as running.
  test.each<[caption: string, jobs: VuzezJob[], look: string, target: string]>([
    ['Idle', [], 'resting rest', 'home'],
    [
      'Needs you · Job a · approve a command',
      [needing('a'), ended('b', 'failed')],
      'needs_you needs lantern waiting',
      'a',
    ],
    ['Needs you · approve a command', [needing('a', 1, { home: true })], 'needs_you needs lantern waiting', 'a'],
    ['Needs you · 2 sessions', [needing('a'), needing('b')], 'needs_you needs lantern waiting', 'list'],
    ['Running · Job a', [job('a', { state: 'needs_you' })], 'running busy live', 'home'],
    [
      'Failed · Job c',
      [ended('a', 'ready', 9), ended('b', 'failed', 1), ended('c', 'failed', 2)],
      'blocked hmm danger',
      'c',
    ],
    ['Ready · Job b', [running('a'), ended('b', 'ready')], 'ready done ready done', 'b'],
    ['Running · Job a', [running('a')], 'running busy live thinking', 'home'],
    ['Running', [running('a', { home: true })], 'running busy live thinking', 'home'],
    ['Running · Job a', [running('a', { agents: 2 })], 'running group live delegating', 'home'],
    ['Running · 2 sessions', [running('a'), running('b')], 'running group live delegating', 'home'],
    ['Stopping · Job a', [job('a', { state: 'stopping' })], 'stopping busy', 'home'],
    ['Stopped', [job('a', { state: 'stopped' }), job('b', { state: 'stopped' })], 'stopped rest', 'home'],
    ['Offline', [job('a', { state: 'offline' }), job('b', { state: 'reconnecting' })], 'offline still', 'home'],
  ])('%s', (caption, jobs, says, target) => {
    const { state, act, mark, kind, target: to, ...rest } = look(jobs)
    // Mark and kind may be null and are then left out, as in "resting rest".
    expect([state, act, mark, kind].filter(Boolean).join(' ')).toBe(says)
    expect([rest.caption, to.kind === 'job' ? to.id : to.kind]).toEqual([caption, target])
  })

  test('and of no ending that was seen', () => {
    const jobs = [ended('a', 'failed'), ended('b', 'ready')]
    expect(look(jobs, { seen: (id) => id === 'a' })).toMatchObject({
      ...{ state: 'ready', turn: 'end b', endings: [{ id: 'b', kind: 'ready' }] },
    })
    expect(look(jobs, { seen: () => true })).toMatchObject({ state: 'resting', endings: [] })
  })

  test('naming the place of a conversation that is called like another', () => {
    const cloud = running('c', { cloud: true, title: 'JOB A' })
    expect(look([job('a'), cloud]).caption).toBe('Running · JOB A · Cloud')
    // With both in the cloud there is no local title to be confused with, so the place isn't
    // added.
    expect(look([{ ...job('a'), cloud: true }, cloud]).caption).toBe('Running · JOB A')
  })
})

test('Needs stand by age, the first seven of them, and can be told apart', () => {
  // Given youngest first, so that the result shows the sorting. With the ageless one there are
  // nine: it leads, n2 to n7 fill the other six rows, and n8 and n9 are only counted.
  const jobs = [9, 8, 7, 6, 5, 4, 3, 2].map((since) => needing(`n${since}`, since))
  const seen = look([...jobs, needing('none', null, { home: true })], { inView: 'n4' })
  expect(seen.needsCount).toBe(9)
  expect(seen.needs.map(({ id }) => id).join(' ')).toBe('none n2 n3 n4 n5 n6 n7')
  expect(seen.needs[0]).toMatchObject({ label: 'Otto', subject: null, detail: 'approve a command' })
  // n4 is the fourth row, after none, n2 and n3. Its key must equal the one made from the job, or
  // a row couldn't be matched with the need in view.
  expect(seen.viewedNeed).toBe(needRowKey(seen.needs[3]!))
  expect(seen.heldNeeds).toContain(needRowKey(seen.needs[0]!))
})

/** Shows the jobs at each of the moments: "at: state, the next moment". */
function debounced(steps: [at: number, job: VuzezJob][]) {
  // One memory for all steps, since the delays are reckoned from what earlier calls left in it.
  const memory: DebounceMemory = new Map()
  return steps.map(([at, job]) => {
    const { jobs, wakeAt } = debounceVuzezJobs(memory, [job], at)
    return `${jobs[0]!.state} ${wakeAt ?? '-'}`
  })
}

describe('What a conversation does shows', () => {
  // News at 100 is due at 100 + 400 = 500, and repeating it at 499 doesn't move that. Going back
  // to the shown state at 400 drops what was pending, so the same news at 600 waits until 1000. A
  // need on first sight is shown as resting until 200; its end at 201 has no delay.
  test.each<[why: string, steps: [number, VuzezJob][], shown: string[]]>([
    [
      'after 400 ms',
      [
        [0, job('a')],
        [100, running('a')],
        [499, running('a')],
        [500, running('a')],
      ],
      ['resting -', 'resting 500', 'resting 500', 'running -'],
    ],
    [
      'never, if it passes',
      [
        [0, job('a')],
        [100, running('a')],
        [400, job('a')],
        [600, running('a')],
      ],
      ['resting -', 'resting 500', 'resting -', 'resting 1000'],
    ],
    [
      'after 200 ms, if it needs the person',
      [
        [0, needing('a')],
        [199, needing('a')],
        [200, needing('a')],
      ],
      ['resting 200', 'resting 200', 'needs_you -'],
    ],
    [
      'at once, if it no longer does',
      [
        [0, needing('a')],
        [200, needing('a')],
        [201, running('a')],
      ],
      ['resting 200', 'needs_you -', 'running -'],
    ],
  ])('%s', (_, steps, shown) => expect(debounced(steps)).toEqual(shown))

  test('with its title and its agents at once, and anew once it has been away', () => {
    const memory: DebounceMemory = new Map()
    const show = (jobs: VuzezJob[], at: number) => debounceVuzezJobs(memory, jobs, at).jobs[0]
    show([job('a')], 0)
    // The new state waits, but title and agents are copied into what is shown right away.
    expect(show([running('a', { title: 'New', agents: 3 })], 1)).toMatchObject({
      state: 'resting',
      title: 'New',
      agents: 3,
    })
    // A call without the job makes the memory forget it. At 3 it is therefore new, and a new job
    // that needs nobody is shown without delay.
    show([], 2)
    expect(show([running('a')], 3)).toMatchObject({ state: 'running' })
  })
})

test('A look stays for a while, unless the person is needed or looks elsewhere', () => {
  const [idle, busy, needs] = [look([]), look([running('a')]), look([needing('a')])]
  const hold = (before: VuzezHold | null, next: typeof idle, at: number, reset = false) =>
    holdVuzezLook(before, next, at, reset, new Set())
  // A running look has nothing to settle into and no successor waiting, so there is no moment to
  // wake for.
  const first = hold(null, busy, 0)
  expect(first.wakeAt).toBeNull()
  // The busy look began at 0 and must stay 1500 ms, so idle waits from 300 until then.
  const waits = hold(first.hold, idle, 300)
  expect([waits.hold.truth, waits.wakeAt]).toEqual([busy, 1500])
  expect(hold(waits.hold, idle, 1500).hold).toMatchObject({ truth: idle, at: 1500, pending: null })
  // Returning to the look on show drops the waiting one and keeps the start at 0, as if nothing
  // had come between.
  expect(hold(waits.hold, busy, 1500).hold).toMatchObject({ at: 0, pending: null })
  // Beginning or ceasing to need the person skips the minimum time, and so does a reset.
  expect(hold(first.hold, needs, 300).hold.truth).toBe(needs)
  expect(hold(first.hold, idle, 300, true).hold.truth).toBe(idle)
})

test('An ending is celebrated once, and then rests', () => {
  const ready = look([ended('a', 'ready')])
  const first = holdVuzezLook(null, ready, 0, false, new Set())
  // The celebration began at 0 and settles after 2400 ms.
  expect(first.wakeAt).toBe(2400)
  expect(presentVuzezLook(first.hold)).toMatchObject({ act: 'done', signal: { turn: 'end a', kind: 'done' } })
  // The same look at its due time marks the hold as settled rather than beginning it anew, so
  // nothing is left to wait for.
  const over = holdVuzezLook(first.hold, ready, 2400, false, new Set())
  expect(over.wakeAt).toBeNull()
  expect(presentVuzezLook(over.hold)).toMatchObject({ act: 'rest', mark: 'ready', caption: 'Ready · Job a' })
  // A fresh hold knows nothing of the first one; the set of settled turns is what makes it start
  // at rest. The needs come from the latest look, although the held one has none.
  const again = holdVuzezLook(null, ready, 9000, false, new Set(['end a']))
  expect(presentVuzezLook(again.hold, look([needing('b')]))).toMatchObject({ act: 'rest', needs: [{ id: 'b' }] })
})
