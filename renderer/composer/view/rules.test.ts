/*
 * Checks the rules behind the conversation's view without rendering anything. A story turns
 * scripted events into a thread's state, which the rules for rights, marks, plans, artifacts and
 * answers then read. The thread actions talk to a fake host that answers by method and records
 * what it was asked. A stub app and a `place` function show what was opened and imitate a person
 * who goes elsewhere meanwhile.
 */
import { afterEach, describe, expect, it, vi } from 'vitest'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { rightsOf } from '#renderer/composer/sending/rights.ts'
import { followStoppedMarks } from '#renderer/composer/sending/stoppedMarks.ts'
import { modelChoice } from '#renderer/foundation/engine/modelChoice.ts'
import { createFakeHost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { composerStore, draftScope } from '#renderer/foundation/kept/drafts.ts'
import type { CatalogModel } from '#renderer/foundation/models/records.ts'
import { newListing } from '#renderer/foundation/state/list/listings.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { createStory } from '#renderer/foundation/thread/testing/story.ts'
import { replyToQuestion } from './drawerReply.ts'
import { planNextStep, recapOf } from './planRecap.ts'
import { createThreadActions } from './threadActions.ts'
import { collectTurnArtifacts } from './turnArtifacts.ts'

afterEach(() => localStorage.clear())

// The first row has the role of a viewer and yet all rights: at revision 0 the role isn't heeded.
// At revision 1 the same role has none.
it.each([
  ['viewer', 0, 'solo owner canAnswer canSend canControlTurn'],
  ['owner', 1, 'owner canAnswer canSend canControlTurn'],
  ['can_approve', 1, 'canAnswer canSend'],
  ['member', 1, 'canSend'],
  ['viewer', 1, ''],
] as const)('in a shared conversation a %s at revision %i has: %s', (role, membershipRevision, rights) => {
  const { state } = createStory({ conversationId: 'c', me: 'ann' })
  const { shared: _, ...all } = rightsOf(state, newListing('group', 'c', { role, membershipRevision }))
  // The names that hold are joined in the order `rightsOf` gives them, so a change of that order
  // fails here too.
  expect(
    Object.entries(all)
      .flatMap(([name, has]) => (has ? [name] : []))
      .join(' '),
  ).toBe(rights)
})

it('marks the last real entry of a stopped turn, and keeps the marks while another turn grows', () => {
  const story = createStory()
  const marksOf = followStoppedMarks()
  const mine = ['turn_1']
  story.start()
  story.item('reply', { kind: 'agent_message', detail: 'Half' })
  story.item('line', { kind: 'status', status: 'completed', summary: 'Interrupted' }, 'completed')
  const marks = marksOf(story.end('interrupted', { ended_at: '2026-01-01T00:01:00Z' }), mine)
  // The status line of the interruption is hidden, and the mark goes to the reply before it.
  expect([[...marks.stoppedAfter], [...marks.hidden]]).toEqual([
    [['reply', expect.objectContaining({ mine: true })]],
    ['line'],
  ])
  const room = { kind: 'context_compaction', ended_at: '2026-01-01T00:02:00Z' }
  // `toBe` asks for the very same object, not an equal one: later entries must not give the rows
  // new props.
  expect(marksOf(story.item('room', room, 'completed'), mine)).toBe(marks)
  story.start({ id: 'turn_2' })
  expect(marksOf(story.item('next', { kind: 'agent_message', turn_id: 'turn_2' }), mine)).toBe(marks)
})

describe('the step after a plan', () => {
  // The last row shows that the ellipsis counts: 200 characters become 159 and the ellipsis, 160
  // in all.
  it.each([
    ['\n## 1. Move the parser\nrest', 'Move the parser'],
    ['> - 2) Quoted', 'Quoted'],
    ['-5 degrees', '-5 degrees'],
    ['x'.repeat(200), `${'x'.repeat(159)}…`],
  ])('reads %j as its recap', (text, recap) => expect(recapOf(text)).toBe(recap))

  it.each([
    ['plan', 'completed', { turnId: 'turn_1', recap: 'Plan' }],
    ['plan', 'interrupted', null],
    ['agent', 'completed', null],
  ])('in mode %s after a turn that is %s', (mode, status, step) => {
    const story = createStory()
    story.start()
    story.item('reply', { kind: 'agent_message', status: 'completed', detail: '# Plan' }, 'completed')
    // The mode is laid over the state that the ended story returns, so each row differs only in
    // mode and status.
    expect(planNextStep({ ...story.end(status), mode })).toEqual(step)
  })
})

// " a.md " takes the first place from "A.md", as case and outer blanks don't count in a path. The
// bare title "B" stays an entry of its own, both empty objects are kept, and the array and the
// string are dropped.
it('puts the later version of an artifact in the place of the first', () => {
  const story = createStory()
  story.end('completed', { artifacts: [{ path: 'A.md' }, {}, { title: 'B' }, [], 'text'] })
  story.end('completed', { id: 'turn_2', artifacts: [{}, { path: ' a.md ', title: 'B' }] })
  expect(collectTurnArtifacts(story.state)).toEqual([{ path: ' a.md ', title: 'B' }, {}, { title: 'B' }, {}])
})

// "Teal" is no option and goes as own words, which the question allows. In the last row undefined
// means that `answerQuestion` was never called.
it.each([
  ['an option', 1, 'Red', [{ id: 'q0', kind: 'choice', label: 'Red', value: 'Red' }]],
  ['own words', 1, 'Teal', [{ id: 'q0', kind: 'custom', label: '', value: 'Teal' }]],
  ['nothing to a set of questions', 2, 'Red', undefined],
])('a line from the drawer answers %s', async (_, count, text, answers) => {
  const story = createStory()
  story.start()
  const question = { question: 'Colour?', options: [{ label: 'Red' }], allow_free_text: true }
  const questions = Array.from({ length: count }, (_, n) => ({ id: `q${n}`, ...question }))
  story.tell('user_input.required', { input_id: 'in', request: { questions } })
  const answerQuestion = vi.fn(async (_id: string, _answers: unknown) => ({ kind: 'sent', message: null }) as const)
  const { kind } = await replyToQuestion(story.state, { answerQuestion }, text)
  expect([kind, answerQuestion.mock.calls[0]?.[1]]).toEqual([answers ? 'ok' : 'error', answers])
})

describe('retrying with another model', () => {
  const model = {
    id: 'm',
    key: 'p/m',
    provider: { kind: 'p', routeId: null },
    levels: ['high'],
  } as unknown as CatalogModel

  // Each row gives the answer to the POST, the answer to every PATCH, the text told, what is
  // opened and the effort in the second PATCH. In the second row the returned thread names the
  // model already, so no PATCH is sent and the 500 never shows.
  it.each([
    ['all goes well', ok({ id: 'new' }), ok(), null, ['new'], 'high'],
    [
      'the Engine heeds it at once',
      ok({ thread: { id: 'new', model: 'm', model_provider: 'p' } }),
      refusal(500),
      null,
      ['new'],
      undefined,
    ],
    ['the retry is refused', refusal(404), ok(), 'actions.not_done', [], undefined],
    [
      'the route is stale',
      ok({ id: 'new' }),
      refusal(409, 'route_selection_stale'),
      'model.selection_changed',
      ['new'],
      undefined,
    ],
    ['the model is refused', ok({ id: 'new' }), refusal(422), 'model.apply_failed', ['new'], undefined],
  ] as const)('when %s', async (_, retried, patched, told, opened, effort) => {
    const fake = createFakeHost(({ method }) => (method === 'POST' ? retried : patched))
    const app = { open: vi.fn(), startNew() {}, async refresh() {} }
    const toast = vi.fn()
    const api = fake.host as unknown as HostApi
    const actions = createThreadActions({ api, app, person: null, threadId: 'old', place: () => 'here', toast })
    // The effort is remembered for the old thread and is among the model's levels, so it goes with
    // the retry.
    modelChoice.setEffort(null, 'old', 'high')

    // The second press comes while the first is under way.
    await Promise.all([actions.retryWithModel(model), actions.editFrom('turn')])
    // `editFrom` finds `mutating` set and gives up before it asks the host, which leaves a single
    // POST.
    expect(fake.asked('POST').map(({ path }) => path)).toEqual(['/v1/threads/old/retry'])
    expect(fake.asked('POST')[0]?.body).toMatchObject({ model: 'm', model_provider: 'p', reasoning_effort: 'high' })
    expect([toast.mock.calls.flat(), app.open.mock.calls.flat()]).toEqual([told ? [translate(told)] : [], opened])
    // The first PATCH sets the model and the second the effort, so there is no second one where
    // the first fails.
    expect(fake.asked('PATCH').at(1)?.body).toEqual(effort && { reasoning_effort: effort })
    // The lock must open after a failure as well, or the thread could not be retried again.
    expect(actions.mutating.getState()).toBe(false)
  })
})

it.each([
  ['stays', ['new', 'old', 'copy']],
  ['goes elsewhere', []],
])('archives, brings back and forks, where the person %s meanwhile', async (what, went) => {
  let place = 'here'
  const fake = createFakeHost(async ({ method }) => {
    // `forkAll` starts its request before `goOnIn` reads the place. This pause lets the move come
    // after that reading, so that it counts as one.
    await Promise.resolve()
    if (what !== 'stays') place += '!'
    return method === 'POST' ? ok({ id: 'copy' }) : ok()
  })
  const gone: string[] = []
  const app = { open: (id: string) => void gone.push(id), startNew: () => void gone.push('new'), async refresh() {} }
  const undo: (() => void)[] = []
  // Only the archive's toast brings a way back, and it is kept here to be pressed below.
  const toast = (_: string, back?: () => void) => void (back && undo.push(back))
  const api = fake.host as unknown as HostApi
  const actions = createThreadActions({ api, app, person: null, threadId: 'old', place: () => place, toast })
  await actions.archive()
  undo[0]!()
  // The undo returns nothing to await, so the test waits for the host's requests instead.
  await fake.wait()
  await actions.forkAll()
  // Going elsewhere only keeps the window from being moved: both PATCHes are sent in either case.
  expect([gone, fake.asked('PATCH').map(({ body }) => body)]).toEqual([went, [{ archived: true }, { archived: false }]])
})

it('leaves a message that is to be said otherwise in the copy, where the person goes elsewhere meanwhile too', async () => {
  const image = { mime: 'image/png', dataBase64: 'AAAA' }
  const undone = ok({ id: 'copy', original_user_text: 'Why so slow?', original_user_images: [image] })
  const api = createFakeHost(() => undone).host as unknown as HostApi
  const app = { open: vi.fn(), startNew() {}, async refresh() {} }
  let moves = 0
  // Each call gives another place ("0", then "1"), so the comparison in `goOnIn` fails without a
  // real move.
  const place = () => `${moves++}`
  const actions = createThreadActions({ api, app, person: 'ann', threadId: 'old', place, toast() {} })
  await actions.editFrom('turn')
  expect(app.open).not.toHaveBeenCalled()
  // The draft lies under the copy's id, not the old thread's, and is written before the place is
  // compared.
  const { text, items } = composerStore(draftScope('ann', 'copy')).getState()
  expect([text, items]).toMatchObject(['Why so slow?', [{ mime: 'image/png' }]])
})
