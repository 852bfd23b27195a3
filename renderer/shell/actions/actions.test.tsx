/*
 * Runs actions by their id against a bench with a fake host, and checks whether they are offered,
 * what they send, which conversation is open afterwards and what the person is told. Most tests
 * start with `showOpen`, which opens conversation `a` and then replaces the world's answer with
 * one that records requests in `sent`. Its `can` and `run` take a new context at each call, so a
 * step such as `beginTurn` shows in the next question. The table of Engine requests serves three
 * tests: the plain run, a person who leaves before the answer, and a refusal.
 */
import { describe, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { RequestEnvelope } from '#core/records/requests.ts'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { isSessionPinned, setSessionsPinned } from '#renderer/foundation/state/shared/pinned.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { TranscriptEntry } from '#renderer/foundation/thread/types.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { CustomizeSlot } from '#renderer/shell/slots.ts'
import { openCustomize } from '#renderer/shell/stores/customize.ts'
import { actionAvailability, findAction } from './registry.ts'
import { transcriptFileName, transcriptMarkdown } from './runs/exportTranscript.ts'
import { lookupSlashName } from './slash.ts'
import { REPLY, showBench } from './testing/bench.tsx'
import type { ActionTarget, Availability, MessageRole } from './types.ts'

const app: ActionTarget = { kind: 'app' }
const of = (...ids: string[]): ActionTarget => ({ kind: 'conversation', ids })
/**
 * The text is left empty where a case needs just the entry's id; copying a message's text is the
 * case that passes one.
 */
const said = (role: MessageRole, id: string, text = ''): ActionTarget => ({ kind: 'message', role, id, text })

/** With conversation `a` open. Everything that changes something is written down, and gets `answer`. */
async function showOpen(answer = ok({ thread: { id: 'c' } }), host?: Partial<HostApi>) {
  // The default answer names thread `c`, which is why actions that go to the thread they got back
  // end with `c` open.
  const bench = await showBench(null, host)
  await bench.open('a')
  const sent: Pick<RequestEnvelope, 'body'>[] = []
  // Set after `a` is open, so the requests of opening it aren't in `sent`. Reads of `a` and `c`
  // are left out too, but not those of `b`: marking `b` as read is itself one of the cases.
  bench.world.answer = (_, { method, path, body }) => {
    if (method === 'GET' || /\/[ac]\/read$/.test(path)) return undefined
    // Method and path become the key and the body its value, so one comparison covers the whole
    // request.
    sent.push({ [`${method} ${path}`]: body })
    return answer
  }
  return {
    ...bench,
    sent,
    // A mistyped id makes `findAction` come back empty, and the test then fails with an error
    // instead of passing as "not available".
    can: (id: string, target: ActionTarget) => actionAvailability(findAction(id)!, bench.context(), target),
    // Being async, it turns a throw into a rejection and lets actions that return nothing be
    // awaited like the rest.
    run: async (id: string, target: ActionTarget, argument?: string) =>
      findAction(id)!.run!(bench.context(), target, argument),
  }
}

// Names are matched by case, so `Pin` finds nothing. `constructor` is there because each plain
// object inherits a property of that name: a bare property lookup would return a function instead
// of null.
test.for([
  ['pin', { kind: 'action', id: 'conversation.pin' }],
  ['clear', { kind: 'action', id: 'app.new' }],
  ['stash', { kind: 'terminal' }],
  ['rc', { kind: 'later' }],
  ['Pin', null],
  ['constructor', null],
] as const)('the slash name %s', ([name, entry]) => {
  expect(lookupSlashName(name)).toEqual(entry)
})

test('what can run, at rest and while a turn runs', async () => {
  const { can, beginTurn } = await showOpen()
  // An availability is true, false or the key of a reason. With a reason the menu still shows the
  // item, but disabled and with the text under it.
  const working = 'actions.still_working'
  // The last two columns are the answers at rest and while a turn runs in `a`. Compacting `a` then
  // has to wait, but compacting `c` doesn't, as its own row isn't busy. Reading `c` alone is
  // refused while `c` with `b` is accepted: one row with something to read is enough. An entry
  // that isn't in the conversation has no turn to fork at.
  const cases: [string, ActionTarget, Availability, Availability][] = [
    ['conversation.delete', of('a'), true, working],
    ['conversation.delete', of('a', 'b'), false, false],
    ['conversation.pin', of('a', 'b'), true, true],
    ['conversation.pin', of('gone'), false, false],
    ['conversation.read', of('c'), false, false],
    ['conversation.read', of('c', 'b'), true, true],
    ['conversation.compact', of('a'), true, working],
    ['conversation.compact', of('c'), true, true],
    ['conversation.export', of('a'), true, true],
    ['conversation.export', of('b'), false, false],
    ['message.edit', said('mine', 'ask-1'), true, working],
    ['message.edit', said('reply', 'reply-1'), false, false],
    ['message.retry', said('reply', 'reply-2'), true, working],
    ['message.fork', said('reply', 'unknown'), false, false],
    ['message.quote', { kind: 'approval', command: null, open: false, toggle: null }, false, false],
    ['app.stop', app, false, true],
    ['app.answer', app, false, false],
    ['app.settings', app, false, false],
  ]
  // Each answer is paired with its id, so that a failed comparison shows which action it was.
  const now = () => cases.map(([id, target]) => [id, can(id, target)])
  expect(now()).toEqual(cases.map(([id, , atRest]) => [id, atRest]))
  await beginTurn('a')
  expect(now()).toEqual(cases.map(([id, , , running]) => [id, running]))
})

test('whoever asks for a pane or an answer from Customize is back at the conversation', async () => {
  fill(CustomizeSlot, () => null)
  const bench = await showOpen()
  // Each way starts with the centre covered. `app.panel` is a toggle, yet here it must open: if
  // the first way left the panel open, a plain toggle would shut it and the last expectation would
  // fail.
  const ways = [
    () => bench.context().openPane('files'),
    () => bench.run('app.panel', app),
    () => bench.run('app.answer', app),
  ]
  for (const lead of ways) {
    openCustomize('models')
    // `centerCovered` is a plain value fixed when the context is made, so it changes with a later
    // render and has to be polled. `layout` is a getter on the store, which is why it can be read
    // at once below.
    await expect.poll(() => bench.context().centerCovered).toBe(true)
    void lead()
    await expect.poll(() => bench.context().centerCovered).toBe(false)
    expect(bench.context().layout.rightOpen).toBe(true)
  }
})

describe('what is asked of the Engine', () => {
  // The operation key is made during the run, so any string is accepted for it.
  const key = expect.any(String)
  // Each case holds the id, target, argument, request line, body and outcome. Arguments are
  // trimmed: ` too long ` is sent as `too long`, and an empty one leaves the reason out. For a
  // goal the argument also picks the request: `Done` completes it, `clear` deletes it, and other
  // text sets it. The `app` target means the open conversation, so editing without a message
  // undoes `turn-2`.
  const cases: [string, ActionTarget, string | undefined, string, unknown, { opens?: string; says?: TextKey }][] = [
    ['conversation.compact', of('a'), ' too long ', 'POST a/compact', { reason: 'too long' }, {}],
    ['conversation.compact', of('c'), '', 'POST c/compact', {}, { opens: 'c' }],
    ['conversation.rename', of('a'), ' Better ', 'PATCH a', { title: 'Better' }, {}],
    ['conversation.goal', of('a'), 'Done', 'POST a/goal/complete', {}, { says: 'goal.status.complete' }],
    ['conversation.goal', of('a'), 'clear', 'DELETE a/goal', undefined, { says: 'goal.cleared' }],
    ['conversation.goal', of('a'), 'Ship it', 'PUT a/goal', { objective: 'Ship it' }, { says: 'goal.status.active' }],
    ['conversation.read', of('b'), undefined, 'POST b/read', { item_id: 'ask' }, {}],
    ['conversation.fork_all', of('b'), undefined, 'POST b/fork', {}, { opens: 'c' }],
    ['message.edit', app, '', 'POST a/undo', { turn_id: 'turn-2' }, { opens: 'c' }],
    ['message.retry', app, '', 'POST a/retry', { depth: 0 }, { opens: 'c' }],
    [
      ...(['message.fork', said('reply', 'reply-1'), undefined, 'POST a/fork-at-turn'] as const),
      ...([{ turn_id: 'turn-1', operation_key: key }, { opens: 'c' }] as const),
    ],
  ]

  test.for(cases)('%s', async ([id, target, argument, line, body, { opens = 'a', says }]) => {
    const bench = await showOpen()
    await bench.run(id, target, argument)
    // The first space gets the common path put after it: `POST a/compact` becomes `POST
    // /v1/threads/a/compact`. The array has one element, so a second request would fail the test.
    expect(bench.sent).toEqual([{ [line.replace(' ', ' /v1/threads/')]: body }])
    // Where a case names no outcome, `a` must still be open and nothing may have been said.
    expect([bench.context().app.activeId, bench.said()]).toEqual([opens, says ? [translate(says)] : []])
  })

  // Just the cases that end in `c` can pull somebody back, so the others are left out.
  const opening = cases.filter(([, , , , , { opens }]) => opens === 'c')
  test.for(opening)('%s calls nobody back who has gone elsewhere meanwhile', async ([id, target, argument]) => {
    const bench = await showOpen()
    // Kept once, before it is replaced: both calls of `during` then wrap the recording answer and
    // not each other, and the first `go` doesn't run again in the second round.
    const { answer } = bench.world
    const during = (go: () => void) => {
      bench.world.answer = (line, request) => {
        const answered = answer(line, request)
        // `go` runs after the request has been made and before its answer arrives, which is the
        // moment under test. Requests that get undefined pass straight through and don't set it
        // off.
        return (
          answered &&
          Promise.resolve()
            .then(go)
            .then(() => answered)
        )
      }
      return bench.run(id, target, argument)
    }
    await during(() => bench.context().app.open('b'))
    expect(bench.context().app.activeId).toBe('b')
    // Back to `a` for the second round, since several cases mean whatever is open. The other page
    // has no conversation, hence null at the end.
    await bench.open('a')
    await during(() => bench.goTo('/other'))
    expect(bench.context().app.activeId).toBeNull()
  })

  test('a refusal is told once, and the person stays where they are', async () => {
    const bench = await showOpen(refusal(409))
    // One after another on the same bench: as each refusal leaves `a` open, the cases with the
    // `app` target keep meaning `a`.
    for (const [id, target, argument] of cases) await bench.run(id, target, argument)
    // One text is expected for each case, so both a silent refusal and one told twice would fail.
    expect([bench.context().app.activeId, bench.said()]).toEqual(['a', cases.map(() => translate('actions.not_done'))])
  })
})

test('pinning a mixed selection pins all, and again unpins all', async () => {
  const { run } = await showOpen()
  // `a` is pinned and `b` isn't. Switching each by itself would leave `a` unpinned after the first
  // run, where both have to be pinned.
  setSessionsPinned(['a'], true)
  await run('conversation.pin', of('a', 'b'))
  expect(['a', 'b'].map(isSessionPinned)).toEqual([true, true])
  await run('conversation.pin', of('a', 'b'))
  expect(['a', 'b'].map(isSessionPinned)).toEqual([false, false])
})

test('a command for a row opens the sidebar, and says so when the conversation has none', async () => {
  const { run, context, asked, said, until } = await showOpen()
  // The sidebar is closed and seen to be gone first, so the command has to bring it back before a
  // row can take it.
  context().layout.setLeft(false)
  await until(() => document.querySelector('[data-sidebar]')).toBeNull()
  await run('conversation.archive', of('b'))
  // No conversation has this id, and its quote and bracket would end an attribute selector early
  // if they were put in unescaped.
  await run('conversation.archive', of('"]'))
  expect([asked, said()]).toEqual([['conversation.archive b true'], [translate('actions.open_session_first')]])
})

test("the Vuzez's own conversation isn't renamed, archived or deleted, and its composer keeps the focus", async () => {
  const { context, can, field, asked } = await showOpen()
  context().app.setHome('a')
  field.focus()
  // A reason would also count as not available here; what is excluded is a plain true.
  // `isManageable` turns down the row whose id is the home's.
  expect(['rename', 'archive', 'delete'].map((name) => can(`conversation.${name}`, of('a')))).not.toContain(true)
  await userEvent.keyboard('{Control>}{Alt>}re{/Alt}{/Control}')
  expect([asked, document.activeElement]).toEqual([[], field])
})

test('quotes and copies keep the text whole', async () => {
  const { run, inserted, copied } = await showOpen()
  await run('message.quote', app)
  await run('message.quote', { kind: 'approval', command: 'echo "```"', open: false, toggle: null })
  // Each line of the reply gets its own quote mark. The command contains three backticks, so its
  // fence needs four, or the block would end inside it.
  expect(inserted).toEqual(['> Use **my_var**.\n> Then stop.\n\n', '````sh\necho "```"\n````\n\n'])
  await run('message.copy', app)
  await run('message.copy_text', said('mine', 'ask-1', 'First *wish*'))
  await run('conversation.copy_link', of('a'))
  // The unknown id is dropped and the others keep the order in which they were given.
  await run('conversation.copy_id', of('b', 'gone', 'a'))
  expect(copied).toEqual([REPLY, 'First *wish*', 'ridavuz://c/a', 'b\na'])
})

test('what the host refuses or lacks is said, not thrown', async () => {
  const refuse = () => Promise.reject(new Error('no'))
  const { run, said } = await showOpen(undefined, { newWindow: refuse, update: refuse })
  // Nothing is caught here, so an action that let the rejection through would fail the test.
  for (const id of ['app.new_window', 'workspace.start_without_folder', 'app.update']) await run(id, app)
  expect(said()).toEqual([translate('actions.not_done'), translate('actions.not_done'), translate('update.off')])
})

test('a home that can’t be made is said', async () => {
  const { run, said, until } = await showOpen(refusal(500))
  // The text is polled for, as it may come after `run` has finished.
  await run('app.home', app)
  await until(said).toEqual([translate('actions.not_done')])
})

describe('exporting', () => {
  test.for([
    ['saved', ['actions.exported'], 0],
    ['cancelled', [], 0],
    ['failed', ['action.copied'], 1],
  ] as const)('when the file is %s', async ([outcome, says, copies]) => {
    // `outcome` is what the host says became of the file. Cancelling is the person's own choice
    // and stays silent; a failure copies the transcript instead, so that it isn't lost.
    const saveCloudFile = vi.fn(async () => outcome)
    const { run, said, copied } = await showOpen(undefined, { saveCloudFile })
    await run('conversation.export', of('a'))
    // Anchored at the start only, so what follows the assistant's heading is free to change.
    const content = expect.stringMatching(/^# Fix: login form \(#12\)\n\n## You\n\nFirst \*wish\*\n\n## Assistant/)
    expect(saveCloudFile.mock.calls).toMatchObject([[{ path: 'fix-login-form-12.md', content }]])
    expect([said(), copied.length]).toEqual([says.map((key) => translate(key)), copies])
  })

  test('leaves out what is empty or only thought', () => {
    const transcript = [
      { kind: 'person', you: true, text: '  ' },
      { kind: 'person', you: false, author: {}, name: ' ', text: 'Hi' },
      { kind: 'reasoning', text: 'Hmm' },
      { kind: 'tool', receipt: { label: 'one\ntwo' } },
      { kind: 'notice', text: ' Stopped ' },
    ] as TranscriptEntry[]
    // The blank message and the reasoning vanish with their headings. A blank name becomes
    // `Participant`, a blank title `Session`, and both lines of the tool's label stay inside the
    // quote.
    expect(transcriptMarkdown('\n', transcript)).toBe(
      '# Session\n\n## Participant\n\nHi\n\n> Tool: one\n> two\n\n> Stopped\n',
    )
    // This title has no characters that the file name keeps, so the fallback name is used.
    expect(transcriptFileName('修复')).toBe('session.md')
  })
})
