/*
 * Runs readSnapshot and listThreads against a real store in a temporary folder, made anew for each
 * test. The snapshot tests write one conversation through snapshotOf, read it back and check what
 * was cut, what was left out and how large the answer is as JSON. The list tests save several
 * conversations and compare what comes back. Many sizes are chosen around the limits in
 * snapshot.ts and depend on them.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { systemClock } from '#core/clock.ts'
import type { ItemKind, ItemRecord, ThreadSummary } from '#engine/records.ts'
import { openStore, type Store } from '#engine/store/store.ts'
import { saveItem } from './items.ts'
import { readSnapshot } from './snapshot.ts'
import { listThreads, saveThread } from './threads.ts'

let folder: string
let store: Store
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'ridavuz-store-'))
  store = await openStore({ folder, clock: systemClock })
})
afterEach(() => {
  store.stop()
  rmSync(folder, { recursive: true })
})

const thread = (id: string, more: Partial<ThreadSummary> = {}): ThreadSummary => ({
  id,
  archived: false,
  pending_attention_count: 0,
  unread: false,
  dirty: false,
  created_at: '2026-01-01T00:00:00.000Z',
  updated_at: '2026-01-01T00:00:00.000Z',
  ...more,
})

/**
 * `input` ends up as JSON within JSON: a quote in it takes two characters in `tool_input`, and
 * four once the whole item is written as JSON.
 */
const item = (id: string, kind: ItemKind, detail: string, input?: string): ItemRecord => ({
  id,
  turn_id: 't',
  kind,
  status: 'completed',
  summary: id,
  detail,
  ...(input === undefined
    ? {}
    : {
        metadata: { tool_name: 'write_file', tool_use_id: id, tool_input: JSON.stringify({ path: 'a', text: input }) },
      }),
})

async function snapshotOf(items: ItemRecord[]) {
  await store.write((sql) => {
    saveThread(sql, thread('a'))
    for (const one of items) saveItem(sql, 'a', one)
  })
  const snapshot = store.read((sql) => readSnapshot(sql, 'a'))!
  return { snapshot, size: JSON.stringify(snapshot).length }
}

const mega = 1_000_000

it('cuts what old tools said and were given before any word of a conversation', async () => {
  // Whole, each old tool would take about 1,500,000 characters: 500,000 of detail and 250,000
  // quotes at four each. Twenty make 30,000,000, far above the 7,000,000 up to which nothing is
  // cut.
  const { snapshot, size } = await snapshotOf([
    item('asked', 'user_message', 'u'.repeat(mega)),
    ...Array.from({ length: 20 }, (_, n) =>
      item(`tool${n}`, 'file_change', 'x'.repeat(mega / 2), '"'.repeat(mega / 4)),
    ),
    item('said', 'agent_message', 'a'.repeat(mega)),
    item('last', 'tool_call', 'y'.repeat(mega / 4), 'z'),
  ])
  expect(size).toBeLessThan(8 * mega)
  const { items } = snapshot
  // Index 0 is `asked`, 1 to 20 are the tools, 21 is `said` and 22 is `last`, the newest step,
  // which stays whole too.
  expect([items[0]?.detail?.length, items[21]?.detail?.length, items[22]?.detail?.length]).toEqual([
    mega,
    mega,
    mega / 4,
  ])
  const old = items[1]?.metadata
  expect(old).toMatchObject({ tool_name: 'write_file', tool_use_id: 'tool0', truncated: true })
  // The input has to be shortened inside its values: a plain cut of the string would no longer
  // parse.
  expect(JSON.parse(String(old?.tool_input))).toMatchObject({ path: 'a' })
})

it('keeps what comes after a zero byte', async () => {
  const texts = ['find . -print0\0; ls', './a\0./ä\0', '\0']
  const kinds = ['user_message', 'command_execution', 'agent_message'] as const
  // SQLite's text functions stop at a zero byte, so readItems takes the detail as a blob. The
  // kinds cover messages as well as a tool's output.
  const { snapshot } = await snapshotOf(kinds.map((kind, n) => item(kind, kind, texts[n]!)))
  expect(snapshot.items.map(({ detail }) => detail)).toEqual(texts)
})

const pictured = (id: string, size: number, detail = id): ItemRecord => ({
  ...item(id, 'user_message', detail),
  metadata: { runtime_image_content: [{ image_url: { url: `data:image/png;base64,${'A'.repeat(size)}` } }] },
})
const isGap = ({ kind }: ItemRecord) => kind === 'status'

it('shows all pictures that a host can hand on, whatever that takes from old tools', async () => {
  // In bytes, the tools have 8 times 1,500,000, since 漢 takes three in UTF-8, and the pictures 16
  // times 1,600,000. Together that is above the 28,000,000 planned for, while the pictures alone
  // fit with 25,600,000.
  const { snapshot, size } = await snapshotOf([
    ...Array.from({ length: 8 }, (_, n) => item(`tool${n}`, 'command_execution', '漢'.repeat(mega / 2))),
    item('asked', 'user_message', 'u'.repeat(30_005)),
    ...Array.from({ length: 16 }, (_, n) => pictured(`p${n}`, 1.6 * mega)),
    item('said', 'agent_message', 'a'.repeat(30_005)),
  ])
  const { items } = snapshot
  expect(items.filter(({ metadata }) => metadata?.runtime_image_content)).toHaveLength(16)
  expect(items.filter(isGap)).toEqual([])
  expect([items[8]?.detail?.length, items.at(-1)?.detail?.length]).toEqual([30_005, 30_005])
  expect(size).toBeGreaterThan(25 * mega)
  // A cut in the middle of a letter would leave a replacement character here.
  expect(items[0]?.detail).toMatch(/^漢+$/)
  // The oldest are cut first.
  expect(items[0]?.detail?.length).toBeLessThan(items[7]?.detail?.length ?? 0)
})

it('leaves out the oldest pictures of too many, with every word kept, and says where', async () => {
  // Four pictures take 24,000,000 and fit below 28,000,000; a fifth would make 30,000,000. So `p0`
  // and `p1` lose theirs.
  const { snapshot, size } = await snapshotOf(
    Array.from({ length: 6 }, (_, n) => [
      pictured(`p${n}`, 6 * mega, `${n}`.repeat(20_000)),
      item(`a${n}`, 'agent_message', 'ok'),
    ]).flat(),
  )
  const { items, turns } = snapshot
  expect(size).toBeLessThan(33_000_000)
  const shown = items.flatMap(({ id, metadata }) => (metadata?.runtime_image_content ? [id] : []))
  expect(shown).toEqual(['p2', 'p3', 'p4', 'p5'])
  expect(items[0]).toMatchObject({ detail: '0'.repeat(20_000), metadata: { truncated: true } })
  // The gap stands right after the last item that lost something, so before `a1` and not only
  // before `p2`.
  expect(items[items.findIndex(isGap) - 1]?.id).toBe('p1')
  // turnsOf gets the items before the gap is put in, so no turn names it.
  expect(turns.flatMap(({ item_ids }) => item_ids)).not.toContain(items.find(isGap)?.id)
})

it('opens a conversation of more words than a host hands on, and says that its beginning is left out', async () => {
  // Each has 250,000 letters but 500,000 bytes as JSON: `é` takes two in UTF-8, and the quote two
  // with its backslash.
  const words = Array.from({ length: 50 }, (_, n) => item(`w${n}`, 'agent_message', 'é"'.repeat(mega / 8)))
  const { snapshot } = await snapshotOf(words)
  const { items } = snapshot
  expect(Buffer.byteLength(JSON.stringify(snapshot))).toBeLessThan(33_000_000)
  expect(items[0]).toMatchObject({ kind: 'status', summary: expect.stringContaining('too large') })
  expect(items.length).toBeGreaterThan(30)
  // Old messages drop out whole; those that remain are not shortened.
  for (const { detail } of items.slice(1)) expect(detail).toHaveLength(mega / 4)
  expect(items.at(-1)?.id).toBe('w49')
})

it('lists the newest, and finds by title, first words and folder', async () => {
  await store.write((sql) => {
    saveThread(sql, thread('old', { title: 'Größe der Fenster', updated_at: '2026-01-02T00:00:00.000Z' }))
    saveThread(sql, thread('new', { preview: 'Fix the build', updated_at: '2026-01-04T00:00:00.000Z' }))
    saveThread(sql, thread('gone', { title: 'Fix 100 %', archived: true, updated_at: '2026-01-03T00:00:00.000Z' }))
  })
  const ids = (query: Partial<Parameters<typeof listThreads>[1]>) =>
    store.read((sql) => listThreads(sql, { limit: 10, ...query }, '2026-02-01')).map((one) => one.id)
  expect(ids({})).toEqual(['new', 'old'])
  expect(ids({ limit: 1 })).toEqual(['new'])
  expect(ids({ archived: true })).toEqual(['new', 'gone', 'old'])
  expect(ids({ search: 'GRÖSSE Tür' })).toEqual([])
  expect(ids({ search: 'GRÖße fenster' })).toEqual(['old'])
  expect(ids({ search: 'fix', archived: true })).toEqual(['new', 'gone'])
  // As a wildcard it would find `old` and `new`. The one title with this sign is archived and so
  // not listed here.
  expect(ids({ search: '%' })).toEqual([])
  expect(ids({ ids: ['gone', 'nobody'] })).toEqual(['gone'])
})

it('lists a conversation from a time when the clock was ahead before those that went on since', async () => {
  const at = (year: number, second = 0) => new Date(Date.UTC(year, 0, 1, 0, 0, second)).toISOString()
  const happens = (id: string, time: string) =>
    store.write((sql) => {
      saveThread(sql, thread(id, { updated_at: time, last_prompt_at: time }))
      // backFromFuture reads `started_at` of the next item, so the item carries the same time as
      // the conversation. The time in its id keeps the two items of `before` apart.
      saveItem(sql, id, { ...item(`${id} ${time}`, 'user_message', id), started_at: time })
    })
  const listed = (limit: number, now: string) =>
    store.read((sql) => listThreads(sql, { limit }, now)).map(({ id, updated_at }) => `${id} ${updated_at}`)
  await happens('before', at(2026, 1))
  await happens('ahead', at(2030))
  expect(listed(9, at(2026, 5))).toEqual([`ahead ${at(2026, 5)}`, `before ${at(2026, 1)}`])
  await happens('since', at(2026, 7))
  // `ahead` now counts as one millisecond before `since`, at 6.999 seconds, so it comes second
  // although its saved time is in 2030.
  expect(listed(1, at(2026, 9))).toEqual([`since ${at(2026, 7)}`])
  await happens('before', at(2026, 8))
  expect(listed(9, at(2026, 9)).map((line) => line.split(' ')[0])).toEqual(['before', 'since', 'ahead'])
})
