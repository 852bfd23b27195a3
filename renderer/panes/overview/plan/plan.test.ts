/*
 * Checks the way of a plan from the engine's answer to the agent: parsing it with its versions,
 * turning notes into a message, and leaving plan mode to build. Parsing and notes are tested as
 * pure functions, while building runs against a fake host that answers the settings patches.
 */
import { expect, it } from 'vitest'
import { createFakeHost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import type { CommandOutcome } from '#renderer/foundation/thread/types.ts'
import { buildFromPlan } from './buildFromPlan.ts'
import { latestPlan, parsePlanArtifact } from './planArtifact.ts'
import { notesMessage } from './planNotes.ts'

const plan = (title: string, ...steps: string[]) => ({
  title,
  steps: steps.map((step) => ({ step, status: 'pending' })),
})

/** The current plan, and the versions beside it: each by its id and title. */
const told = (body: unknown) => {
  // A missing current plan becomes an empty string before the join, which is why the case with
  // only versions expects a leading space.
  const artifact = parsePlanArtifact(body)
  const ids = artifact?.revisions.map(({ revision, plan }) => `${revision}:${plan.title}`)
  return artifact && [artifact.current?.title ?? null, ...ids!].join(' ')
}

// In the rich case "a" drops out as the current item and "x" because it isn't superseded; "c", "b"
// is then reversed. In the plain case B has no id and gets its position, 1.
it.each([
  ['a bare plan', plan('A'), 'A'],
  ['nothing in it', { title: ' ', steps: [{ step: ' ' }, 'x'] }, null],
  ['no plan', [plan('A')], null],
  [
    'plain versions keep their order',
    { current: plan('A'), revisions: [plan('B'), { id: 7, plan: plan('C') }] },
    'A 1:B 7:C',
  ],
  [
    'the newest of rich ones comes last, and the current one once',
    {
      current: plan('A'),
      itemId: 'a',
      revisions: [
        { itemId: 'a', plan: plan('A2') },
        { itemId: 'x', superseded: false, plan: plan('X') },
        { itemId: 'c', superseded: true, plan: plan('C') },
        { itemId: 'b', superseded: true, plan: plan('B') },
      ],
    },
    'A b:B c:C',
  ],
  ['only versions', { current: null, revisions: [{ itemId: 'b', plan: plan('B') }] }, ' b:B'],
])('%s', (_, body, expected) => expect(told(body)).toBe(expected))

it('reads a status that it doesn’t know as pending', () => {
  const steps = [{ step: ' Read ', status: 'done' }]
  expect(latestPlan(parsePlanArtifact({ steps }))?.steps).toEqual([{ step: 'Read', status: 'pending' }])
})

it('tells the agent the notes with their steps', () => {
  const { current } = parsePlanArtifact(plan('Uploads', 'Probe', 'Cut', 'Test'))!
  // Index 2 is told as step 3, and the blank note on step 1 leaves no line.
  expect(notesMessage(current!, { 0: ' ', 2: ' Offline too ' })).toBe(
    'Notes on the plan "Uploads":\n3. Test\n   Note: Offline too',
  )
  expect(notesMessage(current!, { 1: ' ' })).toBeNull()
})

it.each([
  ['sent', true, ['agent']],
  ['queued', true, ['agent']],
  ['busy', false, ['agent', 'plan']],
  ['unconfirmed', false, ['agent']],
])('an answer of "%s" to the first words leaves the modes %j %j', async (kind, isOk, modes) => {
  // Collects the mode of each patch in order. A "busy" answer adds "plan" after "agent", since the
  // words surely didn't arrive; "unconfirmed" adds nothing.
  const changes: unknown[] = []
  const { host } = createFakeHost(({ body }) => {
    changes.push((body as { mode: string }).mode)
    return ok({ mode: 'agent' })
  })
  const send = async () => ({ kind, message: 'Why' }) as CommandOutcome
  const result = await buildFromPlan(host, 'thread', 'accept_edits', send)
  expect([result, changes]).toEqual([{ ok: isOk, message: isOk ? null : 'Why' }, modes])
})

it('sends nothing while it must still plan', async () => {
  const { host } = createFakeHost(() => refusal(409))
  // Throws at once if called, before there is a promise whose rejection `buildFromPlan` could
  // catch, so the test would fail.
  const send = () => expect.unreachable()
  expect(await buildFromPlan(host, 'thread', 'ask', send)).toEqual({ ok: false, message: null })
})
