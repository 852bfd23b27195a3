/*
 * Damages the text that one conversation has in the store, a byte at a time, and checks that the
 * other conversation doesn't suffer. `fill` writes two like conversations, `a` and `b`;
 * `damagesOf` makes the damaged texts, and `look` reads and ends what is in `a` and returns what
 * is known of `b`. That result must equal the one from before the damage. Damage and look share a
 * write that is undone, so the next case starts from a whole store.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { systemClock } from '#core/clock.ts'
import { ThreadSnapshot } from '#core/engine/conversation.ts'
import { keepPictures, loadPicture, pictureOf } from '#engine/artifacts/artifacts.ts'
import { callsSince, loadCall, saveCall } from '#engine/changes/records.ts'
import { createBook } from '#engine/models/book.ts'
import { mailOf, saveMail } from '#engine/missions/mail.ts'
import { missionsOf, saveMission } from '#engine/missions/kept.ts'
import type { ItemRecord, ThreadSummary } from '#engine/records.ts'
import type { Sql } from '#engine/store/sql.ts'
import { openStore } from '#engine/store/store.ts'
import type { Writing } from '#engine/store/writer.ts'
import { loadAsk, saveAsk } from './asks.ts'
import { beginTurn } from './begin.ts'
import { endTurns } from './endings.ts'
import { addEvents, eventsAfter } from './events.ts'
import { addGrant } from './grants.ts'
import { saveItem } from './items.ts'
import { addMemory, memoryOf } from './memory.ts'
import { once } from './operations.ts'
import { readSnapshot } from './snapshot.ts'
import { listThreads, loadThread, runningIn, saveThread } from './threads.ts'
import { isBound } from './whereabouts.ts'

const at = '2026-01-01T00:00:00.000Z'

const picture = pictureOf({ dataBase64: btoa('\x89PNG') }, 'tool')!

/** A conversation at work, with something in every table. */
function fill(sql: Writing, id: string) {
  // `a` alone works for another conversation, so that this link is there to be damaged too.
  const thread: ThreadSummary = {
    id,
    title: 'Plans',
    workspace: `/${id}`,
    archived: false,
    pending_attention_count: 0,
    unread: false,
    dirty: false,
    created_at: at,
    updated_at: at,
    ...(id === 'a' && { helps: { thread: 'z', agent_id: 'agent_1', name: 'Ada' } }),
  }
  saveThread(sql, thread)
  sql.run('insert into engines (id, pid, since) values (?, 1, ?)', `eng_${id}`, at)
  const turn = beginTurn(sql, id, `eng_${id}`, { prompt: 'Größe?', images: [] }, at)!.id
  const item = (name: string, more: Partial<ItemRecord>): ItemRecord => ({
    id: `${id}_${name}`,
    turn_id: turn,
    kind: 'tool_call',
    status: 'in_progress',
    summary: name,
    ...more,
  })
  saveItem(sql, id, item('tool', { metadata: { tool_name: 'todo_write', tool_input: '{"todos":[]}' }, detail: 'ran' }))
  // An empty list adds no event but tells the last number. The reply is saved with the one after
  // it, which the delta below then takes.
  const last = addEvents(sql, id, [], at)
  saveItem(sql, id, item('reply', { kind: 'agent_message' }), last + 1)
  const delta = { event: 'item.delta', item_id: `${id}_reply`, payload: { delta: 'written so far' } }
  addEvents(sql, id, [delta], at)
  const ask = { id: `${id}_ask`, turn_id: turn, tool_name: 'exec', tool_call_id: 'x', summary: 'ls', description: '' }
  saveAsk(sql, { kind: 'approval', thread: id, turn, record: { ...ask, input: {} }, grantKey: 'run ls', answer: null })
  const question = { id: `${id}_question`, input_id: `${id}_question`, turn_id: turn, request: { questions: [] } }
  saveAsk(sql, { kind: 'question', thread: id, turn, record: question, answer: { answers: [] } })
  for (const workspace of [null, `/${id}`]) {
    const scope = workspace ? 'workspace' : 'conversation'
    const record = { grant_id: `${id}_${scope}`, tool_name: 'exec', scope, summary: 'ls', granted_at: at } as const
    addGrant(sql, { thread: id, workspace, key: 'run ls', record }, at)
  }
  addMemory(sql, { thread: id, turn, messages: [{ role: 'user' }, { role: 'assistant' }] })
  const call = { thread: id, turn, call: `${id}_tool`, folder: `/${id}`, began: 1, ended: 1, size: 0, truncated: false }
  saveCall(sql, { ...call, files: [] })
  keepPictures(sql, { threadId: id, turnId: turn }, [picture])
  once(sql, 'turn', `key of ${id}`, id, () => ({ status: 200, body: {} }))
  sql.run(
    `insert into jobs (id, thread, key, workspace, purpose, status, command, fingerprint, runner, created_at, updated_at,
     output, errors) values (?, ?, ?, ?, 'setup', 'running', 'make', 'abc', ?, 1, 1, 'made', 'none')`,
    ...[`${id}_job`, id, `job of ${id}`, `/${id}`, `eng_${id}`],
  )
  saveMission(sql, {
    ...{ id: `${id}_mission`, thread: id, folder: `/${id}`, status: 'running', runner: `eng_${id}`, updated_at: at },
    ...{ name: 'Kites', labels: {}, workflow: { id: 'w', kind: 'parallel' }, roles: [], max_workers: 1, tasks: [] },
    ...{ agent_id: 'agent_2', created_at: at },
  })
  sql.run("insert into moves (thread, id, kind, json) values (?, ?, 'home', '{}')", id, `${id}_move`)
  saveMail(sql, {
    ...{ id: `mail_${id}`, mission: `${id}_mission`, thread: id, source: id, status: 'queued', summary: 'Hello' },
    ...{ sender: { identity: id, display_label: 'Ada' }, evidence: [], wakes: false, hop_count: 0, created_at: at },
  })
  // The provider's id is the conversation's letter, so that one of the two can be damaged and the
  // other compared.
  sql.run(
    'insert into providers (id, address, models, listed, recommended, trouble) values (?, ?, ?, ?, ?, ?)',
    ...[id, 'here', '[{"id":"large"}]', 'abc', 'large', '{"category":"away","message":"Nobody."}'],
  )
}

/** All that is known of the other conversation, and whether this one can still be used. */
function look(sql: Writing) {
  // Reads and writes of the book go straight to the write under way. It sees the damage that way,
  // and what it changes is undone with the rest.
  const book = createBook({ read: (see) => see(sql), write: async (change) => change(sql) })
  const provider = (id: string) => [book.notes()({ id, address: 'here' }), book.models({ id, address: 'here' })]
  // The result doesn't matter: a damaged provider may lose its notes or models, but asking for
  // them must not throw.
  provider('a')
  const pictureIn = (id: string) => loadPicture(sql, id, loadThread(sql, id)?.latest_turn_id ?? '', picture.record.id)
  pictureIn('a')
  // Gathered before turns are ended and a grant is added to `b`, so that those writes can't show
  // in the comparison.
  const whole = {
    provider: provider('b'),
    listed: listThreads(sql, { limit: 9 }, at).find(({ id }) => id === 'b'),
    snapshot: readSnapshot(sql, 'b'),
    events: eventsAfter(sql, 'b', 0),
    memory: memoryOf(sql, 'b'),
    changes: loadCall(sql, 'b_tool'),
    picture: pictureIn('b'),
    missions: missionsOf(sql, 'b'),
    mail: mailOf(sql, 'b'),
    isBound: isBound(sql, 'b'),
  }
  memoryOf(sql, 'a')
  missionsOf(sql, 'a')
  mailOf(sql, 'a')
  loadAsk(sql, 'a_question')
  callsSince(sql, { call: 'b_tool', began: 0 })
  // A damaged conversation may have no snapshot any more, but one that is given must still fit the
  // schema.
  const damaged = readSnapshot(sql, 'a')
  if (damaged) ThreadSnapshot.parse(damaged)
  // The damaged name may be that of the runner, so it is taken as it reads now. Asking for `eng_a`
  // would then miss the turn.
  for (const { runner } of sql.all<{ runner: string }>('select runner from threads')) {
    if (runner !== 'eng_b') endTurns(sql, runner, { status: 'interrupted', at })
  }
  if (loadThread(sql, 'a')) expect(runningIn(sql, 'a')).toBeNull()
  const record = { grant_id: 'new', tool_name: 'exec', scope: 'workspace', summary: 'ls', granted_at: at } as const
  addGrant(sql, { thread: 'b', workspace: '/b', key: 'run ls', record }, at)
  return whole
}

const quote = 34

/** Each quote becomes something else, and the first letter of each word no letter at all. */
function* damagesOf(text: Buffer) {
  // Take the eight bytes of {"id":1}: it is damaged at 0, 1, 2, 4 and 5, which are the start, the
  // two quotes and the byte after each quote. The other three are skipped.
  for (const [at, byte] of text.entries()) {
    if (at > 0 && byte !== quote && text[at - 1] !== quote) continue
    // A fresh copy for each damage, so they don't add up. 33 is an exclamation mark, and 255
    // occurs nowhere in valid UTF-8.
    yield Buffer.from(text)
      .fill(byte === quote ? 33 : 255, at, at + 1)
      .toString('hex')
  }
}

/**
 * Taken from the schema, so a new text column is tested without being named here.
 */
const textColumns = (sql: Sql) =>
  sql.all<{ table: string; column: string }>(`
    select tables.name as "table", columns.name as "column"
    from sqlite_schema as tables, pragma_table_info(tables.name) as columns
    where tables.type = 'table' and columns.type = 'TEXT'`)

/** What belongs to no conversation. */
const besides = ['about', 'facts', 'homes', 'ossels', 'pools', 'routines', 'tasks']

it('loses nothing but a record when a letter or a quote of it is damaged', { timeout: 60_000 }, async () => {
  const folder = mkdtempSync(join(tmpdir(), 'ridavuz-damage-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const store = await openStore({ folder, clock: systemClock })
  onTestFinished(store.stop)
  const undone = new Error('undone')
  // Runs a change in a real write and throws afterwards, which undoes it; the result gets out
  // through the variable. An error from the change itself is not `undone`, and fails the test.
  const attempt = async <Result>(change: (sql: Writing) => Result) => {
    let result!: Result
    const trial = store.write((sql) => {
      result = change(sql)
      throw undone
    })
    await expect(trial).rejects.toBe(undone)
    return result
  }
  await store.write((sql) => {
    for (const id of ['a', 'b']) fill(sql, id)
  })
  const before = await attempt(look)
  expect(before.snapshot?.items).toHaveLength(3)

  for (const { table, column } of store.read(textColumns)) {
    if (besides.includes(table)) continue
    // These three tables are keyed by their own id, the others by the conversation. `eng_a` is the
    // id of the Engine's row.
    const isOfA = ['threads', 'engines', 'providers'].includes(table) ? "id in ('a', 'eng_a')" : "thread = 'a'"
    const texts = store.read((sql) =>
      sql.all<{ hex: string }>(
        `select distinct hex(${column}) as hex from ${table} where ${isOfA} and ${column} is not null`,
      ),
    )
    // A column without a value would pass with nothing damaged, so `fill` has to write something
    // into each column tested here.
    expect(texts.length, `${table}.${column} is never written here`).toBeGreaterThan(0)
    for (const { hex } of texts) {
      for (const damaged of damagesOf(Buffer.from(hex, 'hex'))) {
        // Both sides go by bytes: the cast stores them as text even where they are no valid UTF-8,
        // and comparing hex finds just the rows with the old value.
        const change = `update ${table} set ${column} = cast(x'${damaged}' as text) where ${isOfA} and hex(${column}) = '${hex}'`
        const after = await attempt((sql) => {
          sql.run(change)
          return look(sql)
        })
        expect(after, change).toEqual(before)
      }
    }
  }
})
