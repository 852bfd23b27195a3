/*
 * Plays an Engine with prepared answers and checks what the loaders make of them: which requests
 * they share, when they fall back, and what they keep if an answer fails or can't be read.
 * Requests go through a fake host that records them, so the tests can count them. The last table
 * checks file kinds and needs no host.
 */
import { expect, test } from 'vitest'
import { engineLines } from '#core/engine/table.ts'
import { read } from '#core/records/open.ts'
import type { RequestResult } from '#core/records/requests.ts'
import { createFakeHost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { createThreadSummaryStore } from '#renderer/foundation/state/summaries/summaries.ts'
import { fileKind } from './fileKinds.ts'
import { createThreadListingLoader, loadGroupConversations, threadListings } from './listings.ts'

const summary = '/v1/threads/summary?limit=50'
const idsOf = (list: readonly { id: string }[] | null | undefined) => list?.map(({ id }) => id).join('') ?? null

/**
 * Answers are keyed by path without the method. A list is used up one answer per request, a single
 * answer serves every time, and whatever is unknown or used up is refused with 500.
 */
function load(answers: Record<string, RequestResult | RequestResult[]>) {
  const fake = createFakeHost((_, line) => {
    const known = answers[line.slice('GET '.length)]
    return (Array.isArray(known) ? known.shift() : known) ?? refusal(500)
  })
  return { fake, load: createThreadListingLoader(fake.host, '/work') }
}

test('loads at the same time ask once, unless something was changed', async () => {
  const { load: get, fake } = load({ [summary]: [ok([{ id: 'a' }]), ok([{ id: 'b' }]), refusal(500)] })
  // The first two loads share one request and its 'a'; the forced one must not join them, as that
  // answer may predate the change.
  const [one, two, changed] = await Promise.all([get(), get(), get({ force: true })])
  expect([idsOf(one?.listings), idsOf(two?.listings), idsOf(changed?.listings)]).toEqual(['a', 'a', 'b'])
  // Once summaries have come, a refusal gives null instead of a plain list. The count of 3 proves
  // that none was asked for.
  expect([await get(), fake.sent.length], 'what came instead would know less').toEqual([null, 3])
  expect(fake.sent[0]).toMatchObject({ expectedWorkspace: '/work' })
})

test('an Engine without summaries has a plain list; who needs a list soon gets that first', async () => {
  // The second answer is there to catch a second request: the result is 'a', so the list given
  // early is used again.
  const { load: get } = load({ '/v1/threads?limit=50': [ok([{ id: 'a' }]), ok([{ id: 'b' }])] })
  const early: string[] = []
  const loaded = await get({ onBasic: (list) => early.push(idsOf(list)!) })
  expect([early, idsOf(loaded?.listings)]).toEqual([['a'], 'a'])
})

test('who is asked for by name is listed if there; nobody is gone because the Engine didn’t answer', async () => {
  const one = (id: string) => `/v1/threads/summary?thread_ids=${id}&limit=1`
  const { load: get } = load({ [summary]: ok([{ id: 'a' }]), [one('old')]: ok([{ id: 'old' }]), [one('gone')]: ok([]) })
  // 'a' is already in the summary and isn't doubled, and null is skipped. 'gone' got an empty
  // answer and is left out, while 'unknown' got a refusal, which proves nothing, so it is reported
  // as unsure.
  const loaded = await get({ ids: ['old', 'gone', 'a', null, 'unknown'] })
  expect([idsOf(loaded?.listings), loaded?.unsure]).toEqual(['aold', ['unknown']])
})

test('a thread wants attention when it works or waits', () => {
  const list = (body: unknown) => threadListings(read(engineLines['GET /v1/threads'].answer, body))
  // Wrong types count as absent: the number in `updated_at` gives way to `created_at`, and 'yes'
  // is not unread. A count of -1 is no attention, and the archived thread is dropped.
  const listings = list({
    threads: [
      { id: 'a', pending_attention_count: 1, updated_at: 5, created_at: 'then' },
      { id: 'b', latest_turn_status: 'queued', executor: { kind: 'cli' }, unread: 'yes' },
      { id: 'c', archived: true },
      { id: 'd', pending_attention_count: -1 },
    ],
  })
  expect(listings!.map(({ id, attention, agent, unread }) => [id, attention, agent, unread].join())).toEqual([
    ...['a,true,false,false', 'b,true,true,false', 'd,false,false,false'],
  ])
  // A single thread without an id makes the whole list null, so that a part is never taken for
  // all.
  expect([listings![0]!.updatedAt, list([{ id: 'a' }, {}])]).toEqual(['then', null])
})

test('the open shared conversation of the person is listed, whatever the list says', async () => {
  // Only the account in `userId` gets this thread added, after the listed ones; 'ben' sees the
  // bare list. The 7 in that list is skipped, unlike the unreadable thread above.
  const thread = { id: 'mine', userId: 'ann', title: 'T', projectName: ' P ' }
  const fake = createFakeHost((_, line) =>
    line.endsWith('/mine') ? ok({ thread, membership: { role: 'owner', revision: 1 } }) : ok([{ id: 'a' }, 7]),
  )
  const groups = await loadGroupConversations(fake.host, { id: 'mine', accountId: 'ann' })
  expect([idsOf(groups), groups![1]]).toMatchObject(['amine', { role: 'owner', project: 'P', conversationId: 'mine' }])
  expect(idsOf(await loadGroupConversations(fake.host, { id: 'mine', accountId: 'ben' }))).toBe('a')
})

test('a list with one that can’t be read leaves the old one, and what says the same is the same', async () => {
  let answer = ok([{ id: 'a', branch: 'main' }, { id: 'b' }])
  // The host reads `answer` at each request, so assigning it anew sets the next reply.
  const fake = createFakeHost(() => answer)
  const { store, reload } = createThreadSummaryStore(fake.host)
  await reload()
  const { rows } = store.getState()
  answer = ok([{ id: 'a' }, { title: 'nobody' }])
  await reload()
  // Compared by identity: the failed reading must not even replace the map with an equal one.
  expect(store.getState().rows).toBe(rows)
  answer = ok([
    { id: 'a', branch: 'main' },
    { id: 'b', dirty: true },
  ])
  await reload()
  const now = store.getState().rows
  // 'a' says the same as before and stays the same object, so whoever compares by identity sees a
  // change in 'b' alone.
  expect([now.get('a') === rows.get('a'), now.get('b')]).toMatchObject([true, { dirty: true }])
})

// "LICENSE.old" isn't the whole name "license", and its ending is unknown. The last dot of
// ".prettier.json" isn't its first character, so its ending decides, not the rule for dotfiles.
test.each([
  ['/home/.bashrc', 'configuration'],
  ['.gitignore', 'configuration'],
  ['.env.local', 'configuration'],
  ['a\\Makefile', 'code'],
  ['Cargo.lock', 'archive'],
  ['LICENSE.old', 'file'],
  ['notes', 'file'],
  ['README', 'document'],
  ['.prettier.json', 'configuration'],
])('%s is a %s', (path, kind) => expect(fileKind(path)).toBe(kind))
