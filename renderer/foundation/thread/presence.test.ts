/*
 * Checks what the presence client sends and when, and what the presence map keeps and tells.
 * `enter` starts a client on a fake host whose time moves with `wait`, so that the expected times
 * are exact. A test acts on the client or swaps `fake.answers`, lets time pass, and then compares
 * the log from `said` or the entries in the map. The last test needs no client and feeds the map
 * and the summary directly.
 */
import { expect, test } from 'vitest'
import { createFakeHost, lost, ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { createPresenceClient, createPresenceMap, parsePresence, presenceSummary } from './presence.ts'

function enter({ visible = true, canSend = true } = {}) {
  const fake = createFakeHost(() => ok({ present: [{ userId: 'ben', typing: true }] }))
  const presence = createPresenceMap()
  const client = createPresenceClient({ ...fake, presence, conversationId: 'c1', visible, canSend })
  return {
    ...fake,
    fake,
    client,
    presence,
    /** What was said and asked since the last time, with its second. */
    said() {
      // Taking the requests out empties the log, so a second call lists only what came after the
      // first.
      return fake.sent
        .splice(0)
        .map(
          ({ at, body }) =>
            `${at / 1000} ${body ? ((body as { typing: boolean }).typing ? 'typing' : 'quiet') : 'look'}`,
        )
    },
  }
}

test('who looks says so every ten seconds and looks every five', async () => {
  const { said, wait, fake, presence } = enter()
  await wait(16_000)
  expect(said()).toEqual(['0 quiet', '5 look', '10 quiet', '15 look'])
  expect(presence.presenceOf('c1')).toEqual([{ id: 'ben', typing: true }])
  // What was true ten seconds ago still counts, and then no longer.
  fake.answers = () => lost
  // The last good answer came at second 15 and is trusted for ten seconds. At 24 it still stands;
  // the failed request at 25 clears it.
  await wait(8_000)
  expect(presence.presenceOf('c1')).toHaveLength(1)
  await wait(1_000)
  expect(presence.presenceOf('c1')).toHaveLength(0)
})

test('a person types from the first key until five seconds after the last', async () => {
  const { client, said, wait } = enter()
  await wait(1000)
  client.setDraft('H')
  await wait(4500)
  client.setDraft('Hi')
  await wait(12_000)
  // The second key at 5.5 sends nothing itself, as the others already know. It moves the end to
  // 10.5, and the recheck one millisecond later says so.
  expect(said()).toEqual(['0 quiet', '1 typing', '4 typing', '7 typing', '10 typing', '10.501 quiet', '15.501 look'])
})

test.each([
  ['hides the window', (client: ReturnType<typeof createPresenceClient>) => client.setVisible(false)],
  ['may no longer write', (client: ReturnType<typeof createPresenceClient>) => client.setCanSend(false)],
  ['leaves', (client: ReturnType<typeof createPresenceClient>) => client.stop()],
])('who %s while typing types no longer', async (what, act) => {
  const { client, said, wait, presence } = enter()
  client.setDraft('H')
  await wait(100)
  said()
  act(client)
  // The second call must change nothing, or "quiet" would be sent twice.
  act(client)
  await wait(9000)
  // Who may no longer write still watches, so the looks go on five seconds later. The other two
  // send nothing more.
  expect(said()).toEqual(['0.1 quiet', ...(what === 'may no longer write' ? ['5.1 look'] : [])])
  expect(presence.presenceOf('c1')).toHaveLength(what === 'leaves' ? 0 : 1)
})

test('who leaves while the first word of typing is on its way takes it back', async () => {
  const { client, said, wait, fake } = enter()
  await wait()
  let answer = () => {}
  fake.answers = () => new Promise((done) => (answer = () => done(ok())))
  client.setDraft('H')
  // At this point the typing request has no answer yet, so `stop` has nothing to take back. The
  // client does so once the answer arrives.
  client.stop()
  answer()
  await wait(60_000)
  expect(said()).toEqual(['0 quiet', '0 typing', '0 quiet'])
})

test('a reader never types, and a failed word is said again', async () => {
  const reader = enter({ canSend: false })
  reader.client.setDraft('H')
  await reader.wait(1000)
  expect(reader.said()).toEqual(['0 quiet'])
  const { client, said, wait, fake } = enter()
  await wait()
  fake.answers = () => lost
  client.setDraft('H')
  await wait(5001)
  expect(said()).toEqual(['0 quiet', '0 typing', '5 look'])
})

test('the map tells of changes only, and knows who belongs to the conversation', () => {
  const { presenceOf, setPresence, subscribePresence } = createPresenceMap()
  const entries = parsePresence({
    present: [
      { userId: 'ann', typing: true },
      { userId: 'ben', typing: 'yes' },
      { userId: '' },
      { userId: 'eve', typing: true },
    ],
  })
  let told = 0
  const off = subscribePresence(() => told++)
  // Of the five calls three tell: the first sets nothing on nothing, and the clone equals what is
  // there.
  for (const next of [[], entries, structuredClone(entries), entries.slice(1), []]) setPresence('c1', next)
  off()
  setPresence('c1', entries)
  expect([told, presenceOf('c1'), presenceOf(null), parsePresence({})]).toEqual([3, entries, [], []])

  const person = (id: string, role = 'member') => [id, { id, name: id.toUpperCase(), role }] as const
  const people = new Map([person('ann'), person('ben'), person('cat'), person('dan', 'viewer')]) as never
  const typing = ['ann', 'cat', 'dan', 'eve'].map((id) => ({ id, typing: true }))
  // Ann is the person herself, Dan only a viewer, and Ben isn't typing, so Cat alone is named. Eve
  // isn't among the people and is missing from both.
  expect(presenceSummary([...typing, { id: 'ben', typing: false }], { people, me: 'ann' })).toEqual({
    here: new Set(['ann', 'cat', 'dan', 'ben']),
    typing: ['CAT'],
  })
})
