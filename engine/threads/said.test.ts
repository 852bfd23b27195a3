/*
 * Tests the index of what was said through the search that lists conversations, each time on a
 * fresh database in memory. Messages are saved as items, which fills the index along the way, so
 * no test writes its rows by hand. The last test empties the index to get conversations that it
 * doesn't know.
 */
import { expect, it } from 'vitest'
import { systemClock } from '#core/clock.ts'
import type { ItemRecord, ThreadSummary } from '#engine/records.ts'
import { prepareTables } from '#engine/store/schema.ts'
import { openSql } from '#engine/store/sql.ts'
import type { Store } from '#engine/store/store.ts'
import type { Writing } from '#engine/store/writer.ts'
import { saveItem } from './items.ts'
import { readOlder } from './said.ts'
import { listThreads, removeThread, saveThread } from './threads.ts'

const at = '2026-01-01T00:00:00.000Z'

function openStore() {
  const sql = openSql(':memory:', 0)
  prepareTables(sql)
  const times = { created_at: at, updated_at: at }
  const flags = { archived: false, unread: false, dirty: false, pending_attention_count: 0 }
  const item = (id: string, detail: string): ItemRecord => ({
    ...{ id, turn_id: 'turn', kind: 'user_message', status: 'completed', summary: '', detail },
  })
  return {
    sql,
    // The usual title shares no word with the searches below, so that a hit comes from what was
    // said.
    begin: (id: string, title = 'Plans') => saveThread(sql, { id, title, ...times, ...flags } as ThreadSummary),
    say: (thread: string, text: string, id = `${thread} ${text}`) => saveItem(sql, thread, item(id, text)),
    find: (search: string) => listThreads(sql, { limit: 9, search }, at).map(({ id }) => id),
  }
}

// Words of a search may come in any order and case: `INVOI the` becomes `iNVOI` and `tHE`, and
// both are in the kept words. `->` has no letter or digit, so it is looked for in titles alone.
it.each([
  ['Pay the invoices', 'INVOI the', true],
  ['Repay the invoices', 'pay', false],
  ['Look at useSessions.ts:12', 'usesessions.ts', true],
  ['Cafe\u0301 Stra\u00dfe', 'caf\u00e9 strasse', true],
  // One letter, written in two ways; and another that many write without its points.
  ['Почини и\u0306огурт', 'йог', true],
  ['Ёлка горит', 'елка', true],
  ['ΟΔΟΣ', 'οδος', true],
  ['请修复支付宝的登录', '支付', true],
  ['请修复支付宝的登录', '付款', false],
  ['ช่วยแก้หน้าเข้าสู่ระบบ', 'เข้าสู่', true],
  ['バスの時刻表', 'パス', false],
  ['로그인을 고쳐 줘', '로그인', true],
  ['اُكتُب اختبارًا', 'اختبار', true],
  ['-> never', '->', false],
])('what was said, “%s”, is found by “%s”: %s', (text, search, isFound) => {
  const { begin, say, find } = openStore()
  begin('thr')
  // With this first message the index knows the conversation, so the next text is added to a row
  // that exists.
  say('thr', 'Hello')
  say('thr', text)
  expect(find(search)).toEqual(isFound ? ['thr'] : [])
})

it('finds words of one search in the title and in several messages, until the conversation is deleted', () => {
  const { sql, begin, say, find } = openStore()
  begin('a', 'Résumé')
  for (const text of ['the harbour', 'the lighthouse']) say('a', text)
  // “resume” is in the title and the other two words in one message each. “pier” is nowhere, and
  // one missing word is enough to find nothing.
  expect([find('resume light harb'), find('light pier')]).toEqual([['a'], []])
  removeThread({ ...sql, changed() {} } as Writing, 'a')
  expect(sql.all('select * from said')).toEqual([])
})

it('reads what is older than the index, also where somebody goes on first', async () => {
  const { sql, begin, say, find } = openStore()
  for (const id of ['a', 'b']) {
    begin(id)
    say(id, 'the harbour')
  }
  sql.run('delete from said')
  // Saving this reads all earlier messages of `b` too, which is why “harb” finds it again, while
  // `a` stays unknown until `readOlder` has run.
  say('b', 'the pier')
  expect(find('harb')).toEqual(['b'])
  const store = { read: (look) => look(sql), write: async (change) => change({ ...sql, changed() {} }) } as Store
  // Every timer runs without delay, so the test doesn't sit through the rests of `readOlder`, the
  // first of which is 5 seconds.
  const clock = { ...systemClock, after: (_: number, run: () => void) => systemClock.after(0, run) }
  await readOlder({ store, clock, signal: new AbortController().signal })
  expect(find('harb')).toEqual(['b', 'a'])
})
