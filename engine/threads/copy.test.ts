/*
 * Asks a running Engine over its routes to fork, undo, retry and compact conversations, then reads
 * the results from snapshots. `twoTurns` supplies a conversation of two finished turns, `post`
 * sends the request and `said` shows the words a conversation holds. The copies are checked for
 * what they took over and for going on independently of their source. The last two tests are about
 * room: how `tokensInUse` picks its number, and what a digest replaces.
 */
import { describe, expect, it } from 'vitest'
import type { ItemRecord, ThreadSummary } from '#engine/records.ts'
import { isEnd } from '#engine/testing/client.ts'
import { engineForFile } from '#engine/testing/engineForFile.ts'
import { sinceCompaction, tokensInUse } from './compaction.ts'

const engine = await engineForFile()

const post = (thread: string, name: string, body: object = {}) =>
  engine.ask<{ thread: ThreadSummary; original_user_text?: string }>('POST', `/v1/threads/${thread}/${name}`, body)

const said = async (thread: string) => (await engine.snapshot(thread)).items.map((item) => item.detail)

async function twoTurns() {
  const thread = await engine.createThread({ title: 'Plans', permission_posture: 'accept_edits' })
  await engine.run(thread, 'say one')
  await engine.run(thread, 'say two')
  return { thread, turns: (await engine.snapshot(thread)).turns.map((turn) => turn.id) }
}

describe('a conversation made of another', () => {
  // The place is an index into the two turns, and null sends no turn at all. Undo takes the named
  // turn away as well: at 1 it keeps turn 0 and gives back `say two`, at 0 it keeps nothing, so
  // the copy holds just what is said in it later.
  it.each([
    ['fork', null, ['say one', 'one', 'say two', 'two'], undefined],
    ['fork-at-turn', 0, ['say one', 'one'], undefined],
    ['undo', 1, ['say one', 'one'], 'say two'],
    ['undo', 0, [], 'say one'],
  ])('%s at turn %s goes on by itself and leaves the old one alone', async (name, place, kept, text) => {
    const { thread, turns } = await twoTurns()
    // The thread is part of the key because the rows share one Engine, and a key used before
    // brings back the earlier answer, as the second request below shows.
    const asked = { turn_id: place === null ? undefined : turns[place], operation_key: `key-${thread}` }
    const { body } = await post(thread, name, asked)
    expect(body.thread).toMatchObject({ parent_thread_id: thread, permission_posture: 'accept_edits', unread: false })
    expect(body.original_user_text).toBe(text)
    expect((await post(thread, name, asked)).body.thread.id).toBe(body.thread.id)

    await engine.run(body.thread.id, 'say three')
    expect(await said(thread)).toEqual(['say one', 'one', 'say two', 'two'])
    await engine.ask('DELETE', `/v1/threads/${thread}`)
    expect(await said(body.thread.id)).toEqual([...kept, 'say three', 'three'])
  })

  it('works in the open folder where the old one is gone', async () => {
    const lost = await engine.createThread({ workspace: '/not/there' })
    const { workspace } = (await engine.snapshot(await engine.createThread())).thread
    const { thread } = (await post(lost, 'fork')).body
    expect(thread.workspace).toBe(workspace)
    await engine.run(thread.id, 'say one')
    expect(await said(thread.id)).toEqual(['say one', 'one'])
  })

  it('holds nothing that is under way when its source still works', async () => {
    const waiting = await engine.createThread()
    await engine.run(waiting, 'approve ls', 'approval.required')
    expect((await engine.snapshot((await post(waiting, 'fork')).body.thread.id)).pending_approvals).toEqual([])

    const thread = await engine.createThread()
    const [begun] = await engine.run(thread, 'work one', 'item.started')
    const turn = `turns/${begun?.turn_id}`
    // These words still wait to be heard. `copyTurn` leaves out a message that isn't completed, so
    // the copy has two items: the first message and the work that was cut off.
    await post(thread, `${turn}/steer`, { prompt: 'say more' })
    const copy = await engine.snapshot((await post(thread, 'fork')).body.thread.id)
    expect(copy.turns.map((turn) => turn.status)).toEqual(['interrupted'])
    expect(copy.items.map((item) => item.status)).toEqual(['completed', 'interrupted'])
    expect((await post(thread, 'compact')).status).toBe(409)

    // Ending the turn makes the steered message `canceled`, which is still not `completed`, so a
    // later copy lacks it too.
    await post(thread, `${turn}/interrupt`)
    await engine.eventsUntil(thread, isEnd)
    const later = await engine.snapshot((await post(thread, 'fork')).body.thread.id)
    expect(later.items.map((item) => item.status)).toEqual(['completed', 'interrupted'])
  })

  it('is retried once, with the pictures of the last message', async () => {
    const thread = await engine.createThread()
    await engine.run(thread, 'say one')
    // Taken before the second turn, or the wait below could already be satisfied by the end of the
    // first.
    const { latest_seq } = await engine.snapshot(thread)
    await post(thread, 'turns', { prompt: 'say two', images: [{ mime: 'image/png', dataBase64: 'AAAA' }] })
    await engine.eventsUntil(thread, isEnd, latest_seq)

    // Whoever takes it back instead gets them too, however often they ask.
    const taken = { turn_id: (await engine.snapshot(thread)).turns[1]!.id, operation_key: 'back' }
    for (const _ of ['first', 'again']) {
      const { body } = await post(thread, 'undo', taken)
      expect(body).toMatchObject({ original_user_images: [{ mime: 'image/png', dataBase64: 'AAAA' }] })
    }

    const retry = async () => (await post(thread, 'retry', { depth: 0, operation_key: 'again' })).body.thread.id
    const copy = await retry()
    expect(await retry()).toBe(copy)
    // The retry has begun the turn by itself, so the wait starts at 0 in case the end has already
    // come.
    await engine.eventsUntil(copy, isEnd, 0)
    expect(await said(copy)).toEqual(['say one', 'one', 'say two', 'two'])
    expect(JSON.stringify((await engine.snapshot(copy)).items[2]?.metadata)).toContain('data:image/png;base64,AAAA')
  })

  it('is retried with another model from its first word on', async () => {
    const { thread } = await twoTurns()
    await engine.ask('PATCH', `/v1/threads/${thread}`, {
      model: 'a',
      model_provider: 'one',
      model_provider_id: 'one-2',
    })
    const other = { model: 'b', model_provider: 'two' }
    const { body } = await post(thread, 'retry', { depth: 0, ...other })
    expect(body.thread).toMatchObject(other)
    // `one-2` belongs to the provider that was replaced and must not go along with `two`.
    expect(body.thread.model_provider_id).toBeUndefined()
    expect((await post(thread, 'retry', { depth: 0 })).body.thread.model).toBe('a')
    expect((await post(thread, 'retry', { depth: 0, model: 7 })).status).toBe(422)
  })

  it.each(['fork-at-turn', 'undo', 'retry'])('%s refuses a turn that the conversation lacks', async (name) => {
    const { turns } = await twoTurns()
    expect((await post(await engine.createThread(), name, { turn_id: turns[0] })).status).toBe(404)
  })
})

// Counts from before the digest's turn are out of date, and a zero stands for no count. With the
// digest in b, 700 counted in b itself is used; with zeros from there on, its 40 characters are
// taken as 10 tokens.
it.each([
  [null, [5000, 9000, 0], 9000],
  ['a', [0, 9000, 0], 9000],
  ['b', [5000, 0, 0], 10],
  ['b', [5000, 700, 0], 700],
  ['c', [5000, 9000, 0], 10],
])('with a digest in turn %s, and %j counted since, %i tokens are in use', (turn_id, counted, used) => {
  const turns = counted.map((context_tokens, at) => ({ id: 'abc'[at]!, context_tokens }))
  expect(tokensInUse(turns, turn_id ? { turn_id, detail: 'x'.repeat(40) } : undefined)).toBe(used)
})

it('makes room by a digest that stands for all before it, and keeps the transcript', async () => {
  const { thread } = await twoTurns()
  await post(thread, 'compact', { reason: 'the plan' })
  await engine.run(thread, 'say three')
  await post(thread, 'compact')
  const { items } = await engine.snapshot(thread)
  // Four items from two turns, a digest, two more items and a second digest.
  expect(items).toHaveLength(8)
  const context = await engine.ask<{ input_tokens: number }>('GET', `/v1/threads/${thread}/context`)
  // The digest below has 110 characters with its line breaks, and 110 / 4 is rounded up to 28.
  expect(context.body.input_tokens).toBe(Math.ceil(items.at(-1)!.detail!.length / 4))
  // One item is left, since the second digest has taken in the lines of the first, with its
  // reason.
  expect(sinceCompaction(items).map((item: ItemRecord) => item.detail?.split('\n'))).toEqual([
    [
      'Person: say one',
      'Agent: one',
      'Person: say two',
      'Agent: two',
      'To keep in mind: the plan',
      'Person: say three',
      'Agent: three',
    ],
  ])
})
