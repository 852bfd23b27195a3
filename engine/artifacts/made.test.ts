/*
 * Checks the list of made files against a store filled with several thousand calls. Each call is
 * saved under a number that also gives its thread and its end, so the expected lines show which
 * call a file was credited to. The later writes rely on the earlier ones: they change, delete or
 * bring back what those have made.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { systemClock } from '#core/clock.ts'
import { type ChangedFile, keptBy, saveCall } from '#engine/changes/records.ts'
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
  // One file more than a single call may put on the list without a search.
  const unpacked = Object.fromEntries(Array.from({ length: 21 }, (_, at) => [`docs/${at + 10}.md`, {}]))
  const takenBack = [
    { path: 'wrong.md', before: null },
    { path: 'lost.md', before: {} },
  ]
  await store.write((sql) => {
    // Saved first, so that it lies beyond the newest 2000 calls and is found only if the listing
    // goes on to an older slice.
    saveCall(sql, called({ 'far/Tides of May.md': {}, 'gone.md': {} }))
    // More than are looked through at once.
    for (let at = 0; at < 2500; at++) saveCall(sql, called({ [`src/${at}.ts`]: {} }))
    saveCall(sql, called({ 'a.csv': {}, 'made/b.html': { ignored: true } }))
    // The newest call decides: `gone.md` vanishes although the first call had added it, and
    // `a.csv` moves from t2502 to t2503.
    saveCall(sql, called({ 'gone.md': { change: 'deleted' }, 'a.csv': { change: 'modified' } }))
    saveCall(sql, called({ 'a.csv': {} }, '/other'))
    saveCall(sql, called({ 'wrong.md': {}, 'lost.md': { change: 'deleted' } }))
    // Taking back what t2505 did turns both files round: `wrong.md` is gone again and `lost.md` is
    // there again.
    const owner = { thread: 't2505', call: 'rewind' }
    saveCall(sql, keptBy(owner, { turn: 't', folder: '/w', at: 2506, size: 0, steps: takenBack }))
  })
  const list = async (search = '', more = {}) => {
    const signal = new AbortController().signal
    const made = await listMade(store, { search, kinds: new Set(), limit: 200, signal, ...more })
    return made.map(({ thread_id: thread, folder, path }) => `${thread} ${folder} ${path}`)
  }
  const reports = ['t2504 /other a.csv', 't2503 /w a.csv']
  expect(await list()).toEqual(['t2505 /w lost.md', ...reports, 't1 /w far/Tides of May.md'])
  expect(await list('may TIDES')).toEqual(['t1 /w far/Tides of May.md'])
  expect([await list('', { limit: 1 }), await list('', { kinds: new Set(['report']) })]).toEqual([
    ['t2505 /w lost.md'],
    reports,
  ])
  // What one call has unpacked leaves room for the others, and each of it is found.
  await store.write((sql) => saveCall(sql, called(unpacked)))
  // Twenty of the 21 join the four from before, which makes 24. A search lifts that limit, so
  // `docs` finds all 21.
  expect([(await list()).length, (await list('docs')).length]).toEqual([24, 21])
})
