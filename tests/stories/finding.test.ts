/*
 * Writes thousands of old conversations straight into the store of a running application, then
 * looks for the oldest ones through the search and the sidebar. After that a second window is
 * opened, and old conversations are archived except for those that something still needs. One real
 * conversation must be held first, because the written ones are copied from it. The rows noted
 * while scrolling are the ones whose archiving is checked at the end.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { ThreadSummary } from '#engine/records.ts'
import { openSql } from '#engine/store/sql.ts'
import { saveItem } from '#engine/threads/items.ts'
import { listThreads, saveThread } from '#engine/threads/threads.ts'
import { keyboard } from '../helpers/hands.ts'
import type { Place } from '../helpers/place.ts'
import { windowOf } from '../helpers/window.ts'
import { openProject, sitDown } from './steps.ts'

/** As if somebody had worked here for a year: an hour lies between two of them, and every third is in the archive. */
function remember(place: Place, titles: readonly string[]) {
  const sql = openSql(join(place.root, '.ridavuz/tasks/runtime/store.db'), 10_000)
  // The one conversation that exists already lends its values to every field that is not set
  // below.
  const [like] = listThreads(sql, { limit: 1 }, new Date().toISOString())
  // Takes the right to write at once. With a single transaction around all the rows the
  // application sees either none of them or all, and the disk is not synced thousands of times.
  sql.exec('begin immediate')
  for (const [n, title] of titles.entries()) {
    // Date.UTC carries hours beyond 23 over into days: 25 becomes one o'clock on 2 January. With
    // 5,000 titles the last one falls on 28 July 2025.
    const at = new Date(Date.UTC(2025, 0, 1, n)).toISOString()
    const times = { created_at: at, updated_at: at, last_prompt_at: at }
    // Of the two lighthouses, number 0 goes to the archive and number 1 does not, and the search
    // below expects exactly that difference.
    saveThread(sql, { ...like!, ...times, id: `thr_old${n}`, title, preview: title, archived: n % 3 === 0 })
    const message = { id: `said${n}`, turn_id: `turn${n}`, kind: 'user_message', status: 'completed' } as const
    // Only the first two hold the Russian words, so a search for "маяк" can find them only by what
    // was said, as their titles are English.
    saveItem(sql, `thr_old${n}`, { ...message, summary: title, detail: n < 2 ? 'Почини маяк' : 'Upload it' })
  }
  sql.exec('commit')
  sql.close()
}

test('among 5,000 conversations the oldest is found by its name and by what was said there, in the archive or not, and stays while a window shows it', {
  timeout: 240_000,
}, async () => {
  const { application, window, place } = await sitDown(keyboard)
  await window.talk('list')
  const others = Array.from({ length: 4_998 }, (_, n) => `Upload plan ${n}`)
  remember(place, ['The first lighthouse', 'The second lighthouse', ...others])

  const { page } = window
  for (const [words, title] of [
    ['first light', 'The first lighthouse'],
    ['second light', 'The second lighthouse'],
  ] as const) {
    await page.keyboard.press('Control+K')
    await page.getByRole('combobox').fill(words)
    const found = page.getByRole('option', { name: title })
    await found.waitFor()
    expect(await found.textContent()).toMatch(title.includes('first') ? /Archived/ : /project$/)
    // Goes down until the wanted entry is the highlighted one, so that Enter opens it wherever it
    // stands among the results.
    while ((await found.getAttribute('data-highlighted')) === null) await page.keyboard.press('ArrowDown')
    await page.keyboard.press('Enter')
    await expect.poll(() => window.title.textContent()).toBe(title)
  }

  // In the sidebar by its name, by a word that was said there, and the newer ones by scrolling.
  const { sidebar } = window
  for (const words of ['second light', 'маяк']) {
    await page.keyboard.press('Control+N')
    await sidebar.getByRole('button', { name: 'Filter sessions' }).click()
    await sidebar.getByRole('textbox').fill(words)
    await window.open('The second lighthouse')
    await expect.poll(() => window.title.textContent()).toBe('The second lighthouse')
    await sidebar.getByRole('button', { name: 'Close' }).click()
  }
  await sidebar.getByRole('button', { name: /^Show all \d+\+$/ }).click()
  const rows = sidebar.locator('[data-session-id]')
  await expect.poll(() => rows.count()).toBeGreaterThan(300)
  // Title and id are read before the click, while the row is sure to be the fiftieth. The row may
  // hold more text than the title, hence the toContain below.
  const title = await rows.nth(49).locator('[data-row-id]').textContent()
  const read = await rows.nth(49).getAttribute('data-session-id')
  await rows.nth(49).click()
  await expect.poll(() => window.title.textContent()).toMatch(/^Upload plan \d+$/)
  expect(title).toContain(await window.title.textContent())

  // Another window of the folder puts away what is old, but for what both of them show.
  const there = windowOf(await application.openWindow(page))
  await openProject(keyboard, application, there)
  // Row 50 comes right after the one that was read and is open nowhere, so it has to go. Row 2 is
  // opened in the other window and has to stay.
  const [next, shown] = await Promise.all([50, 2].map((at) => rows.nth(at).getAttribute('data-session-id')))
  await there.sidebar.locator(`[data-row-id="${shown}"]`).click()
  await there.transcript.waitFor()
  const engine = await application.engine()
  // And for where something is said by itself once a week.
  const weekly = await rows.nth(3).getAttribute('data-session-id')
  await engine.request('POST', '/v1/automations', {
    ...{ name: 'Week', prompt: 'list', rrule: 'FREQ=WEEKLY;BYDAY=MO;BYHOUR=9;BYMINUTE=0' },
    ...{ destination_thread_id: weekly, allow_shell: false, trust_mode: false, auto_approve: false },
  })
  // The idle limit is set only now, after both windows show their conversations and the weekly one
  // has its automation, so that all that is to be spared is in place.
  await page.evaluate(() => localStorage.setItem('ridavuz.archive-idle', '1'))
  const ids = [next, shown, read, weekly]
  // The answers are put back into the order of ids, whatever order they come in. A conversation
  // that is missing gives undefined, which equals neither true nor false.
  const kept = async () => {
    const listed = await engine.request<ThreadSummary[]>('GET', `/v1/threads/summary?thread_ids=${ids.join()}`)
    return ids.map((id) => listed.find((one) => one.id === id)?.archived)
  }
  // Some fifty go one after the other, this one last.
  await expect.poll(kept, { timeout: 60_000 }).toEqual([true, false, false, false])
  expect(await window.transcript.isVisible()).toBe(true)
})
