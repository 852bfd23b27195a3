import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { systemClock } from '#core/clock.ts'
import { type ChangedFile, saveCall } from '#engine/changes/records.ts'
import { openStore } from '#engine/store/store.ts'
import { listMade } from './made.ts'

it('lists what stands there now, and finds what is older than any list', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'ridavuz-made-'))
  const store = await openStore({ folder, clock: systemClock })
  onTestFinished(() => {
    store.stop()
    rmSync(folder, { recursive: true })
  })
  let calls = 0
  const called = (files: Record<string, Partial<ChangedFile>>, folder = '/w') => {
    calls += 1
    const all = Object.entries(files).map(
      ([path, more]) => ({ path, change: 'added', diff: 'x', ...more }) as ChangedFile,
    )
    return {
      thread: `t${calls}`,
      turn: 't',
      call: `c${calls}`,
      folder,
      began: 0,
      ended: calls,
      size: 0,
      files: all,
      truncated: false,
    }
  }
  const unpacked = Object.fromEntries(Array.from({ length: 21 }, (_, at) => [`docs/${at}.md`, {}]))
  await store.write((sql) => {
    saveCall(sql, called({ 'far/Tides of May.md': {}, 'gone.md': {} }))
    // More than are looked through at once.
    for (let at = 0; at < 2500; at++) saveCall(sql, called({ [`src/${at}.ts`]: {} }))
    saveCall(sql, called({ 'a.csv': {}, 'made/b.html': { ignored: true } }))
    saveCall(sql, called({ 'gone.md': { change: 'deleted' }, 'a.csv': { change: 'modified' } }))
    saveCall(sql, called({ 'a.csv': {} }, '/other'))
    saveCall(sql, called(unpacked))
  })
  const list = async (search = '', limit = 200) =>
    (await listMade(store, { search, limit, signal: new AbortController().signal })).map(
      ({ thread_id: thread, folder, path }) => `${thread} ${folder} ${path}`,
    )
  expect(await list()).toEqual(['t2504 /other a.csv', 't2503 /w a.csv', 't1 /w far/Tides of May.md'])
  expect([await list('may TIDES'), await list('', 1)]).toEqual([['t1 /w far/Tides of May.md'], ['t2504 /other a.csv']])
})
