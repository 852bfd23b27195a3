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
  expect([items[0]?.detail?.length, items[21]?.detail?.length, items[22]?.detail?.length]).toEqual([
    mega,
    mega,
    mega / 4,
  ])
  const old = items[1]?.metadata
  expect(old).toMatchObject({ tool_name: 'write_file', tool_use_id: 'tool0', truncated: true })
  expect(JSON.parse(String(old?.tool_input))).toMatchObject({ path: 'a' })
})

it('opens a conversation that is nothing but words, with the latest of them whole', async () => {
  const words = Array.from({ length: 60 }, (_, n) => item(`w${n}`, 'agent_message', 'é'.repeat(mega / 4)))
  const { snapshot, size } = await snapshotOf(words)
  expect(size).toBeLessThan(8 * mega)
  expect(snapshot.items).toHaveLength(60)
  expect(snapshot.items.at(-1)?.detail).toHaveLength(mega / 4)
  expect(snapshot.items[0]?.metadata?.truncated).toBe(true)
})

it('lists the newest, and finds by title, first words and folder', async () => {
  await store.write((sql) => {
    saveThread(sql, thread('old', { title: 'Größe der Fenster', updated_at: '2026-01-02T00:00:00.000Z' }))
    saveThread(sql, thread('new', { preview: 'Fix the build', updated_at: '2026-01-04T00:00:00.000Z' }))
    saveThread(sql, thread('gone', { title: 'Fix 100 %', archived: true, updated_at: '2026-01-03T00:00:00.000Z' }))
  })
  const ids = (query: Partial<Parameters<typeof listThreads>[1]>) =>
    store.read((sql) => listThreads(sql, { limit: 10, ...query })).map((one) => one.id)
  expect(ids({})).toEqual(['new', 'old'])
  expect(ids({ limit: 1 })).toEqual(['new'])
  expect(ids({ archived: true })).toEqual(['new', 'gone', 'old'])
  expect(ids({ search: 'GRÖSSE fenster' })).toEqual([])
  expect(ids({ search: 'GRÖße fenster' })).toEqual(['old'])
  expect(ids({ search: 'fix', archived: true })).toEqual(['new', 'gone'])
  expect(ids({ search: '%' })).toEqual([])
  expect(ids({ ids: ['gone', 'nobody'] })).toEqual(['gone'])
})
