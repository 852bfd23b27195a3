/*
 * Checks how the answers of a person to the agent go out and what the page then holds: approvals,
 * questions, stopped calls and permissions. Each test builds a page with converse, lets the fake
 * host answer, presses a command and compares the outcome as one short line. The store links the
 * two sides: an approval is told as an event before it can be decided, and the state that the
 * commands leave there is checked along with the outcome.
 */
import { expect, test } from 'vitest'
import type { RequestResult } from '#core/records/requests.ts'
import { lost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import type { ThreadState } from '#renderer/foundation/thread/types.ts'
import { converse, notSent, short, taken } from './testing/converse.ts'

const askFor = ({ tell }: ReturnType<typeof converse>, more: object = {}) =>
  tell('approval.required', { approval_id: 'a1', tool_name: 'exec_shell', ...more })
const approval = ({ store }: { store: { getState(): ThreadState } }) => store.getState().approvals.get('a1')!

test('an approval is answered once; only the Engine’s word settles it', async () => {
  const page = converse({ client: 'desktop' })
  const { commands, ends, sent, wait } = page
  askFor(page)
  // Both are pressed before anything is awaited, so the second finds the first still under way,
  // waits for its outcome and turns 'sent' into 'already'.
  const [first, second] = [commands.decideApproval('a1', 'allow'), commands.decideApproval('a1', 'deny')]
  expect(approval(page).sending).toBe('allow')
  expect([short(await ends(first)), short(await second)]).toEqual(['sent', 'already | Already answered'])
  // `sent` only says that the request was taken. The state stays 'waiting' until an event settles
  // it, and `sending` keeps a third press out.
  expect([sent.length, approval(page)]).toMatchObject([1, { sending: 'allow', sent: true, state: 'waiting' }])
  expect(short(await commands.decideApproval('a1', 'allow'))).toBe('already | Already answered')
  // The event says deny although this page sent allow, and from here its author is the one named.
  page.tell('approval.decided', { approval_id: 'a1', decision: 'deny', author: { id: 'b', name: 'Ben' } })
  expect(short(await commands.decideApproval('a1', 'allow'))).toBe(
    'already | Already answered by Ben | [object Object]',
  )
  // An approval that the store doesn't have counts as answered; no request goes out for it.
  expect(short(await commands.decideApproval('unknown', 'allow'))).toBe('already | Already answered')
  await wait()
  expect(sent).toHaveLength(1)
})

// A workspace scope makes the permission lasting even without `remember`, and a denial drops both:
// the last row sends remember: false and no scope.
test.each<[object | undefined, 'allow' | 'deny', object]>([
  [undefined, 'allow', { decision: 'allow', remember: false }],
  [{ remember: true }, 'allow', { decision: 'allow', remember: true }],
  [{ rememberScope: 'workspace' }, 'allow', { decision: 'allow', remember: true, remember_scope: 'workspace' }],
  [{ remember: true, rememberScope: 'workspace' }, 'deny', { decision: 'deny', remember: false }],
])('an answer with %j to %s is sent as it is meant', async (options, decision, body) => {
  const page = converse()
  askFor(page)
  await page.ends(page.commands.decideApproval('a1', decision, options))
  expect(page.sent[0]).toMatchObject({ path: '/v1/approvals/a1', operationKey: 'vl-key-1' })
  expect(page.sent[0]!.body).toEqual(body)
})

test.each<
  [RequestResult, string, Partial<ThreadState['approvals'] extends ReadonlyMap<string, infer One> ? One : never>]
>([
  [lost, `${notSent} | again`, { state: 'waiting', sending: null }],
  [refusal(403), 'not_allowed | You can’t do that in this session.', { state: 'waiting', sending: null }],
  [refusal(418), notSent, { state: 'waiting', sending: null }],
  [refusal(404), 'already | Already answered', { state: 'closed', refused: true }],
  [
    { status: 409, body: { details: { answeredBy: { id: 'b', name: 'Ben' } } } },
    'already | Already answered by Ben | [object Object]',
    { state: 'closed', refused: true, refusedBy: { id: 'b', name: 'Ben' } },
  ],
])('an answer that meets %j leaves the approval as it is', async (answer, expected, state) => {
  const page = converse()
  askFor(page)
  page.fake.answers = () => answer
  const outcome = await page.ends(page.commands.decideApproval('a1', 'allow'))
  expect(short(outcome)).toBe(expected)
  expect(approval(page)).toMatchObject(state)
  // Of these answers only the lost one leaves a retry.
  if (!outcome.retry) return
  page.fake.answers = () => ok()
  expect(short(await page.ends(outcome.retry()))).toBe('sent')
  expect(new Set(page.sent.map(({ operationKey }) => operationKey))).toHaveLength(1)
  // Retry looks the approval up again, so one that has timed out meanwhile isn't sent once more.
  page.tell('approval.timeout', { approval_id: 'a1' })
  expect(short(await outcome.retry())).toBe('already | Already answered')
})

test('who lets another company search says which, and hears when that wasn’t kept', async () => {
  const search = { version: 1, providers: [{ id: 'brave' }, { id: 'No!' }] }
  const asked = { approval_kind: 'third_party_search', input: { third_party_search: search } }
  // Where the body is undefined, only the outcome and the number of requests are checked.
  const cases = [
    ['allow', 'brave', ok(), { decision: 'allow', search_provider: 'brave' }, 'sent'],
    ['allow', 'any', ok(), { decision: 'allow' }, 'sent'],
    ['deny', 'brave', ok(), { decision: 'deny' }, 'sent'],
    [
      'allow',
      'brave',
      refusal(400, 'invalid_search_provider'),
      undefined,
      "refused | This search provider isn't available. Choose another one.",
    ],
    [
      'allow',
      'brave',
      refusal(500, 'search_provider_persist_failed'),
      undefined,
      "not_sent | Couldn't save this search provider. Choose Any or try again. | again",
    ],
  ] as const
  for (const [decision, searchProvider, answer, body, expected] of cases) {
    const page = converse()
    page.store.dispatch({ type: 'search_consent', supported: true })
    askFor(page, asked)
    page.fake.answers = () => answer
    // `remember` is passed each time to show that a search consent leaves it out of the body.
    const outcome = await page.ends(page.commands.decideApproval('a1', decision, { searchProvider, remember: true }))
    expect(short(outcome)).toBe(expected)
    // One request even for the status 500 row, because isFinal ends the tries for that code.
    expect(page.sent).toHaveLength(1)
    if (body) expect(page.sent[0]!.body).toEqual(body)
  }
})

const answers = [{ id: 'q1', kind: 'choice', label: 'A', value: 'A' }] as const

test.each<[RequestResult, string]>([
  [ok(), 'sent'],
  [lost, 'not_sent | Couldn’t send your answer. It is still here. Try again. | again'],
  [refusal(409), 'already | Already answered'],
  [refusal(401), 'not_allowed | You can’t do that in this session.'],
])('an answer to a question that meets %j', async (answer, expected) => {
  const { fake, commands, ends, sent } = converse()
  fake.answers = () => answer
  // Both share one join name, so a lost answer costs four requests in all and not eight.
  const both = [commands.answerQuestion('q/1', answers), commands.answerQuestion('q/1', answers)]
  expect((await ends(Promise.all(both) as never)) as never).toMatchObject([{}, {}])
  expect(short(await both[0]!)).toBe(expected)
  // The slash in the id has to be encoded, or it would split the path in two.
  expect(sent[0]).toMatchObject({ path: '/v1/user-input/thr_1/q%2F1', body: { answers } })
  expect(sent[0]!.operationKey).toBeUndefined()
  expect(sent).toHaveLength(answer === lost ? 4 : 1)
})

const grant = { receipt_id: 'r1', call_digest: 'd1', tool_name: 'exec_shell', action_summary: 'Delete it' }

test('a stopped call is let through, and the agent asked for it again', async () => {
  const prompt = 'I approve this: Delete it. Try it again.'
  const letThrough = (line: string) =>
    line.endsWith('approve') ? ok({ ok: true, thread_id: 'thr_1', grant }) : undefined
  const page = converse()
  page.begin()
  // The running turn refuses the words with 409, after which the same prompt goes out as a new
  // turn: approve, steer, turns.
  page.fake.answers = (_, line) => letThrough(line) ?? (line.endsWith('steer') ? refusal(409) : taken)
  expect(await page.ends(page.commands.approveAutoReviewBlock(' r1 '))).toMatchObject({ kind: 'approved', grant })
  expect(page.sent.map(({ path }) => path.split('/').at(-1))).toEqual(['approve', 'steer', 'turns'])
  expect(page.sent.slice(1).map(({ body }) => (body as { prompt: string }).prompt)).toEqual([prompt, prompt])
  const heard: string[] = []
  // With a callback the prompt goes to it in place of the agent, and its error doesn't undo the
  // approval. Only one more request is made: three before, four now.
  const outcome = page.commands.approveAutoReviewBlock('r1', (text) => {
    heard.push(text)
    throw new Error('The composer has gone')
  })
  expect([await page.ends(outcome), heard]).toMatchObject([{ kind: 'approved' }, [prompt]])
  expect(page.sent).toHaveLength(4)
})

test.each<[RequestResult, string, boolean]>([
  [lost, `${notSent} | again`, false],
  [
    refusal(409, 'not_in_auto_review'),
    'not_in_auto_review | This session no longer uses Auto. Approve the step when it asks.',
    false,
  ],
  [refusal(409, 'x', 'It was Already approved'), 'already | You have already approved this.', true],
  [refusal(409, 'x'), 'not_allowed | This can’t be approved.', false],
  [refusal(404), 'not_available | There is nothing left to approve here.', false],
])('letting a call through that meets %j', async (answer, expected, approved) => {
  const { fake, commands, ends, store } = converse()
  // The target d1 is this block's digest, so the block is found by its second name.
  const block = { ...grant, tool_id: '', gate: '', verdict: 'denied', reason: '', approved: false, approvable: true }
  store.dispatch({ type: 'auto_review.blocks', blocks: [block] })
  fake.answers = (_, line) => (line.endsWith('blocks') ? ok({ thread_id: 'thr_1', blocks: [] }) : answer)
  const outcome = commands.approveAutoReviewBlock('d1')
  expect([...store.getState().autoReviewApproving]).toEqual(['d1'])
  expect(short(await ends(outcome))).toBe(expected)
  expect(store.getState().autoReviewApproving.size).toBe(0)
  // After a 404 the list is read anew and comes back empty; after the others the block stays.
  expect(store.getState().autoReviewBlocks.map((one) => one.approved)).toEqual(answer.status === 404 ? [] : [approved])
})

test.each<[RequestResult, string]>([
  [ok({ ok: true, revoked: true, grant_id: 'g1' }), 'revoked'],
  [ok({ ok: true, revoked: true, grant_id: 'g2' }), `${notSent} | again`],
  [refusal(404), 'gone'],
])('taking back a permission that meets %j', async (answer, expected) => {
  const { fake, commands, ends, reloads } = converse()
  fake.answers = () => answer
  expect(short(await ends(commands.revokeApprovalGrant('g1')))).toBe(expected)
  // Revoked and gone both reload; an answer that names another grant doesn't count as revoked, and
  // nothing is reloaded.
  expect(reloads).toHaveLength(expected.startsWith('not') ? 0 : 1)
})
