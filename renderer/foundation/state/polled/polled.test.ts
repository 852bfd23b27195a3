/*
 * Checks when a polled reader reads and what its store keeps, and how Engine answers become jobs,
 * context and totals. The timing tests go through `start`, which runs a reader on a test clock,
 * notes the moment of each reading and lets a test swap the next answer. The tables below them
 * need no clock: each body passes its schema first and then the function under test.
 */
import { expect, onTestFinished, test } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import { Jobs } from '#core/engine/jobs.ts'
import { ContextUsage, ThreadUsage } from '#core/engine/threads.ts'
import { read } from '#core/records/open.ts'
import type { RequestResult } from '#core/records/requests.ts'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { contextOf, jobsOf, totalsOf } from './resources.ts'
import { createPolledReader } from './usePolledEngineResource.ts'

function start({ poll = null, gap = 700 }: { poll?: number | null; gap?: number } = {}) {
  const clock = createTestClock()
  const began = clock.now()
  const reads: number[] = []
  let answer: RequestResult | Promise<RequestResult | null> | null = ok('one')
  const reader = createPolledReader(
    async () => {
      // Noted before the answer is handed over, so a reading whose answer is still pending counts
      // too. Times are relative to the start.
      reads.push(clock.now() - began)
      return answer
    },
    (body) => body as string,
    { poll, gap, clock },
  )
  const stop = reader.start()
  onTestFinished(stop)
  return { ...reader, stop, clock, reads, setAnswer: (next: typeof answer) => void (answer = next) }
}

test('many reasons to read within the gap make one reading at its end', async () => {
  const { clock, ask, reads } = start()
  await clock.advance(10_000)
  for (const ms of [0, 100, 100]) {
    await clock.advance(ms)
    ask()
  }
  await clock.advance(5000)
  // The request at 10,000 comes long after the first reading and is served at once. Those at
  // 10,100 and 10,200 fall within its gap of 700 and share the reading at 10,700.
  expect(reads).toEqual([0, 10_000, 10_700])
})

test('readings go on when the clock is set back', async () => {
  const { clock, reads } = start({ poll: 1000 })
  await clock.advance(0)
  // An hour back: a reader that waited for the wall clock to pass its last reading would stay
  // silent through the next three seconds.
  clock.set(clock.now() - 3_600_000)
  await clock.advance(3000)
  expect(reads.length).toBeGreaterThan(2)
})

test('a slow answer is waited for, and then asked for once more if anybody wanted it', async () => {
  const { clock, ask, reads, setAnswer } = start()
  let end: (answer: RequestResult) => void = () => {}
  setAnswer(new Promise((done) => (end = done)))
  await clock.advance(0)
  ask()
  await clock.advance(3000)
  ask()
  await clock.advance(1000)
  expect(reads).toEqual([0])
  // Set before the first answer ends, because the follow-up reading takes whatever `answer` holds
  // at that moment. Both requests made meanwhile lead to one reading, at 4000.
  setAnswer(ok('two'))
  end(ok('one'))
  await clock.advance(1000)
  expect(reads).toEqual([0, 4000])
})

test('what can’t be read stays, what isn’t there goes', async () => {
  const { clock, store, setAnswer, ask } = start({ gap: 0 })
  const answered = async (answer: RequestResult | null) => {
    setAnswer(answer)
    ask()
    await clock.advance(0)
    return Object.values(store.getState())
  }
  expect(await answered(ok('one'))).toEqual(['one', 200])
  expect(await answered(refusal(500))).toEqual(['one', 500])
  // No answer at all shows as 503 and keeps the last value, as a 500 does; only the 404 below
  // clears it.
  expect(await answered(null)).toEqual(['one', 503])
  expect(await answered(refusal(404))).toEqual([null, 404])
})

test('readings go on by themselves, and end with whoever wanted them', async () => {
  const { clock, reads, stop } = start({ poll: 1500 })
  await clock.advance(3000)
  stop()
  await clock.advance(3000)
  expect([reads, clock.waiting]).toEqual([[0, 1500, 3000], 0])
})

const readJobs = (body: unknown) => {
  const jobs = read(Jobs, body)
  return jobs && jobsOf(jobs)
}

/**
 * The unusable `exit_code` costs only that field, which becomes null. An unknown status, in the
 * second row below, makes the whole list null.
 */
const job = { job_id: 'j', command: '', status: 'Running', stdout_tail: 'a', stderr_tail: 'b', exit_code: 'x' }

test.each([
  [{ jobs: [job] }, [{ id: 'j', tail: 'a\nb', exitCode: null, background: false }]],
  [{ jobs: [job, { ...job, status: 'Sleeping' }] }, null],
  [{ jobs: {} }, null],
  [[], null],
])('jobs are read from %j', (body, jobs) => {
  if (jobs) expect(readJobs(body)).toMatchObject(jobs)
  else expect(readJobs(body)).toBeNull()
})

test('an empty list of jobs is a list', () => expect(readJobs({ jobs: [] })).toEqual([]))

// With neither tokens nor a percentage there is no context at all, hence undefined. 50,000 of
// 200,000 gives 25, 140 is cut to 100, and a window of 0 is never divided by.
test.each([
  [{ compaction_trigger_tokens: 5 }, undefined],
  [{ input_tokens: 50_000, window_tokens: 200_000 }, 25],
  [{ usage_percent: 140 }, 100],
  [{ input_tokens: 5, window_tokens: 0 }, null],
])('the context of %j is %s percent full', (body, percent) =>
  expect(contextOf(ContextUsage.parse(body))?.percent).toBe(percent),
)

// A priced turn that cost 0 is a known price, unlike a cost of 3 with no priced turn, which is
// dropped. Sources are listed once, without "unknown" and empty ones.
test.each([
  [{ input_tokens: 0, output_tokens: 0 }, null],
  [
    { input_tokens: 0, priced_turns: 1, cost_usd: 0 },
    { costUsd: 0, partial: false },
  ],
  [
    { input_tokens: 1, unpriced_turns: 2, cost_usd: 3 },
    { costUsd: null, partial: true },
  ],
  [{ output_tokens: 1, pricing_provenances: ['list', 'unknown', 'list', ''] }, { costSources: ['list'] }],
])('the totals of %j are %j', (totals, expected) => {
  const seen = totalsOf(ThreadUsage.parse({ totals }))
  if (expected) expect(seen).toMatchObject(expected)
  else expect(seen).toBeNull()
})
