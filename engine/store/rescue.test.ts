import { once } from 'node:events'
import { closeSync, ftruncateSync, mkdirSync, openSync, renameSync, rmSync, statSync, writeSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { systemClock } from '#core/clock.ts'
import type { ThreadSummary } from '#engine/records.ts'
import { createEngines } from '#engine/testing/engines.ts'
import { beginTurn } from '#engine/threads/begin.ts'
import { saveThread } from '#engine/threads/threads.ts'
import { openStore } from './store.ts'

let engines: Awaited<ReturnType<typeof createEngines>>
let folder: string
let store: string
beforeEach(async () => {
  engines = await createEngines()
  folder = join(engines.folder, 'runtime')
  store = join(folder, 'store.db')
})
afterEach(() => engines.end())

const pageSize = 4096

function write(act: (file: number) => void) {
  const file = openSync(store, 'r+')
  act(file)
  closeSync(file)
}

const losePage = (n: number) =>
  write((file) => writeSync(file, Buffer.alloc(pageSize, 7), 0, pageSize, (n - 1) * pageSize))

it.each([
  ['its first page is lost', () => losePage(1)],
  [
    'its first page is lost, of which an older Engine has kept no copy',
    () => {
      rmSync(`${store}-first`)
      losePage(1)
    },
  ],
  [
    'whoever mended it was killed',
    () => {
      mkdirSync(`${store}-damaged`)
      renameSync(store, `${store}-damaged/store.db`)
    },
  ],
])('has everything that it had when %s', async (_, damage) => {
  const first = await engines.start()
  const threads = [await first.createThread(), await first.createThread()]
  for (const thread of threads) await first.run(thread, 'say hello')
  const before = await Promise.all(threads.map(first.snapshot))
  await first.stop()
  expect(statSync(`${store}-wal`).size).toBe(0)
  damage()
  const both = await Promise.all([engines.start(), engines.start()])
  for (const engine of both) expect(await Promise.all(threads.map(engine.snapshot))).toEqual(before)
})

const count = 400

/** Each conversation has one message, which says its number too. */
async function fill() {
  const own = await openStore({ folder, clock: systemClock })
  const at = '2026-01-01T00:00:00.000Z'
  await own.write((sql) => {
    for (let n = 0; n < count; n++) {
      const facts = { archived: false, pending_attention_count: 0, unread: false, dirty: false }
      saveThread(sql, { ...facts, id: `thr_${n}`, title: `Number ${n}`, created_at: at, updated_at: at })
      beginTurn(sql, `thr_${n}`, 'eng_gone', { prompt: `Number ${n}\n${'x'.repeat(3000)}`, images: [] }, at)
    }
  })
  own.stop()
  const first = "select min(pageno) as n from dbstat where name = ? and pagetype = 'leaf'"
  return (table: string) => own.read((sql) => sql.get<{ n: number }>(first, table))!.n
}

const list = '/v1/threads?limit=500'

it.each([
  ['a page of the list', list, count, count, (first) => losePage(first('threads'))],
  ['a page of messages', '/v1/threads/thr_0', count, count - 9, (first) => losePage(first('items'))],
  ['half of the file', list, 99, 99, () => write((file) => ftruncateSync(file, statSync(store).size / 2))],
] satisfies [string, string, number, number, (first: (table: string) => number) => void][])(
  'saves whatever is left when %s is lost at work',
  { timeout: 60_000 },
  async (_, asked, conversations, messages, damage) => {
    const first = await fill()
    const running = await Promise.all([engines.start(), engines.start()])
    const ended = running.map(({ process }) => once(process, 'exit'))
    damage(first)
    expect((await running[0]!.ask('GET', asked)).status).toBe(500)
    // Nobody writes on into what is given up.
    for (const outcome of ended) expect(await outcome).toEqual([1, null])

    const engine = await engines.start()
    const { body } = await engine.ask<ThreadSummary[]>('GET', list)
    expect(body.length).toBeGreaterThanOrEqual(conversations)
    let found = 0
    for (const { id, title, preview } of body) {
      const name = `Number ${id.slice('thr_'.length)}`
      expect(title ?? preview).toBe(name)
      const [message] = (await engine.snapshot(id)).items
      if (message?.detail === `${name}\n${'x'.repeat(3000)}`) found++
    }
    expect(found).toBeGreaterThanOrEqual(messages)
  },
)
