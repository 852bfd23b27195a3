/*
 * Drives the palette in a browser with real keys and reads the result from data and aria
 * attributes. `showBench` supplies the window around it, and a test sets `bench.world.answer`
 * where it needs its own replies to requests. Opening, answers and closing take time, so such
 * results are polled for. The last two tests call the functions of `score.ts` directly.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import type { RequestResult } from '#core/records/requests.ts'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { addLocalProject } from '#renderer/foundation/projects/localProjects.ts'
import { REPLY, showBench } from '#renderer/shell/actions/testing/bench.tsx'
import { normalizePaletteText, paletteScore } from './score.ts'

const one = (selector: string) => document.querySelector<HTMLElement>(selector)
const keys = (text: string) => userEvent.keyboard(text)
/**
 * In the order of the document, so comparing the list checks the ranking too. A section that isn't
 * shown gives an empty list.
 */
const rows = (section: string) =>
  [...document.querySelectorAll<HTMLElement>(`[data-section="${section}"] [data-palette-row]`)].map(
    ({ dataset }) => dataset.paletteRow,
  )
const sections = () =>
  [...document.querySelectorAll<HTMLElement>('[data-palette] [data-section]')].map(({ dataset }) => dataset.section)
/** As a screen reader learns it. */
const highlighted = () =>
  document.getElementById(one('[data-palette-search]')?.getAttribute('aria-activedescendant') ?? '')

/**
 * Waits until a row is highlighted, because arrows and Enter, which often follow at once, act on
 * that row.
 */
async function openPalette(chord = '{Control>}k{/Control}') {
  await keys(chord)
  await expect.poll(highlighted).not.toBeNull()
}

test('what waits comes first, and what is chosen happens once the palette has given the focus back', async () => {
  const bench = await showBench()
  await bench.open('a')
  bench.field.focus()
  await openPalette()
  expect(document.activeElement).toBe(one('[data-palette-search]'))
  // Only the first two places are fixed here; where 'here' stands is left open.
  expect(sections().slice(0, 2)).toEqual(['conversations', 'suggested'])
  expect(sections()).toContain('here')
  expect(one('[data-action="app.new"]')?.getAttribute('aria-keyshortcuts')).toBe('Control+N')
  await keys('{ArrowDown}')
  // Conversation a is the open one, and a single step down has to reach b.
  expect(highlighted()?.dataset.paletteRow).toBe('c:b')
  await keys('{Enter}')
  // The three are read in one go: the palette has to be gone, b open and the focus back in the
  // field at the same moment.
  await expect
    .poll(() => [one('[data-palette]'), bench.context().app.activeId, document.activeElement])
    .toEqual([...[null, 'b', bench.field]])
})

test('Escape takes back the words first; a command without its conversation asks for one', async () => {
  const bench = await showBench()
  // No files are found, so they can't get among the rows that Enter chooses from.
  bench.world.answer = (line) => (line.includes('/files/search') ? ok({ paths: [] }) : undefined)
  await openPalette()
  // No conversation has been opened, so the command has no target and `pick` returns `askFor`.
  await keys('rename{Enter}')
  await expect.poll(() => one('[data-palette-search]')?.getAttribute('placeholder')).toBe('Choose a session')
  expect(sections()).toEqual(['conversations'])
  // The first Backspace deletes the x. The second meets an empty field and leaves the question,
  // which brings the commands back.
  await keys('x{Backspace}{Backspace}')
  await expect.poll(sections).toContain('suggested')
  await keys('rename{Enter}')
  await expect.poll(sections).toEqual(['conversations'])
  // The words now search among the conversations, and the one chosen becomes the target of the
  // waiting command.
  await keys('login{Enter}')
  await expect.poll(() => bench.asked).toEqual(['conversation.rename a true'])

  await openPalette()
  await keys('zzz')
  await expect.poll(() => one('[data-palette-empty-clear]')).not.toBeNull()
  await keys('{Escape}')
  expect(one('[data-palette]')).not.toBeNull()
  await keys('{Escape}')
  await expect.poll(() => one('[data-palette]')).toBeNull()
})

test('opened again while it closes, it is empty and has the keys', async () => {
  // A fade of one second keeps the closing palette in the document long enough to be opened again
  // halfway.
  const slow = document.head.appendChild(document.createElement('style'))
  slow.textContent =
    '[data-palette] { transition: opacity 1s !important } [data-palette]:not([data-open]) { opacity: 0 }'
  // The style applies to the whole document and would slow the closing in later tests too.
  onTestFinished(() => slow.remove())
  await showBench()
  await openPalette()
  await keys('rename')
  const field = () => one('[data-palette-search]') as HTMLInputElement | null
  expect(field()?.value).toBe('rename')
  // The same chord closes the palette. The field is still there right after it, which proves that
  // the next chord comes during the fade.
  await keys('{Control>}k{/Control}')
  expect(field()).not.toBeNull()
  await keys('{Control>}k{/Control}')
  // Polled together: the old words gone, the focus in the field and the palette marked open must
  // hold at once.
  const now = () => [field()?.value, document.activeElement === field(), one('[data-palette][data-open]') !== null]
  await expect.poll(now).toEqual(['', true, true])
})

test('every conversation is found, also in the archive, and late answers to older questions are not', async () => {
  const bench = await showBench()
  const old = (n: number, more = {}) => ({ id: `old${n}`, title: `Tide table ${n}`, workspace: '/work', ...more })
  // Every title contains 'tide', so that word finds all 150, while 'of the year' fits the last
  // alone. For the others `n === 149 && …` is false, and spreading false adds nothing.
  const all = Array.from({ length: 150 }, (_, n) => old(n, n === 149 && { archived: true, title: 'Tide of the year' }))
  bench.world.thread('old149', { archived: true })
  const late: (() => void)[] = []
  bench.world.answer = (line) => {
    const query = new URLSearchParams(line.split('?')[1])
    const search = query.get('search')
    if (!search) return undefined
    // Keeps to the limit that was asked for, so the numbers of rows below also depend on what the
    // palette requests.
    const found = all.filter(({ title }) => title.toLowerCase().includes(search)).slice(0, Number(query.get('limit')))
    const answer = ok(found)
    // The answer to 'tid' is held back until the test releases it; other searches are answered at
    // once.
    return search === 'tid'
      ? new Promise((done) => late.push(() => done(ok([old(999, { title: 'Late tide' })]))))
      : answer
  }
  await openPalette()
  await keys('tid')
  await expect.poll(() => late.length).toBe(1)
  await keys('e')
  // Twenty conversations and the row that shows more.
  await expect.poll(() => rows('conversations').length).toBe(21)
  // Released only after the answer to 'tide' is on the screen. Settling gives the outdated answer
  // time to show, if it were going to.
  late[0]!()
  await bench.world.settle()
  expect(document.body.textContent).not.toContain('Late tide')

  // Twenty, and the way to the others.
  await keys('{End}')
  // Other sections may follow the conversations, so the row is sought upwards from the end.
  while (highlighted()?.dataset.paletteRow !== 'more') await keys('{ArrowUp}')
  await keys('{Enter}')
  // A hundred conversations, and again a row for more, since 150 match.
  await expect.poll(() => rows('conversations').length).toBe(101)
  // The equal scores keep the order of the answer: old0 to old19 were shown before, so the first
  // new row is old20.
  await expect.poll(() => highlighted()?.dataset.paletteRow).toBe('c:old20')

  // Selecting everything first makes the new words replace the query.
  await keys('{Control>}a{/Control}of the year')
  await expect.poll(() => rows('conversations')).toEqual(['c:old149'])
  expect(one('[data-conversation="old149"]')?.textContent).toContain('Archived')
  while (highlighted()?.dataset.conversation !== 'old149') await keys('{ArrowDown}')
  await keys('{Enter}')
  await expect.poll(() => bench.context().app.activeId).toBe('old149')
})

test('a search that fails says so, and what the window knows stays', async () => {
  const bench = await showBench()
  const log = vi.spyOn(console, 'warn').mockImplementation(() => {})
  bench.world.answer = (line) => (line.includes('search=') ? refusal(500) : undefined)
  await openPalette()
  await keys('login')
  await expect.poll(() => one('[data-palette-search-failed]')).not.toBeNull()
  expect(rows('conversations')).toEqual(['c:a'])
  log.mockRestore()
})

test('files open in the editor, and Mod+P finds nothing else', async () => {
  const bench = await showBench()
  await bench.open('a')
  // Words go to the file search; with an empty field the files come from the folder's own listing.
  bench.world.answer = (line) => {
    if (line.includes('/files/search')) return ok({ paths: ['src/upload.ts', 'test/upload.test.ts'] })
    return line.includes('/workspace/files')
      ? ok({
          entries: [
            { path: 'src', kind: 'directory' },
            { path: 'a.md', kind: 'file' },
          ],
        })
      : undefined
  }
  await openPalette('{Control>}p{/Control}')
  // The listing also holds the directory `src`, which must not become a row.
  await expect.poll(() => rows('files')).toEqual(['f:a.md'])
  await keys('upl')
  await expect.poll(() => rows('files')).toEqual(['f:src/upload.ts', 'f:test/upload.test.ts'])
  expect(sections()).toEqual(['files'])
})

test('nothing is said to be missing while files are still sought', async () => {
  const bench = await showBench()
  // Stands in until the promise below hands over its `resolve`, which happens as soon as it is
  // created.
  let tell = (_answer: RequestResult) => {}
  const late = new Promise<RequestResult>((resolve) => {
    tell = resolve
  })
  bench.world.answer = (line) => (line.includes('/files/search') ? late : undefined)
  await openPalette()
  await keys('zzz')
  await expect.poll(() => bench.world.fake.asked('search=zzz').length).toBe(1)
  // Time enough for a wrong word about missing results to appear while the request is still open.
  await bench.world.settle(100)
  expect(one('[data-palette-searching]')).not.toBeNull()
  tell(ok({ paths: ['zzz.md'] }))
  await expect.poll(() => rows('files')).toEqual(['f:zzz.md'])
})

test('a command about a message means the one that had the focus', async () => {
  // `paletteFocus` looks for `data-message-id` around the focused element; the negative `tabIndex`
  // lets the article take the focus from the script.
  const bench = await showBench(<article data-message-id="reply-2" data-message-role="reply" tabIndex={-1} />)
  await bench.open('a')
  one('article')!.focus()
  await openPalette()
  await keys('quote{Enter}')
  await expect.poll(() => bench.inserted).toEqual([`> ${REPLY.replace('\n', '\n> ')}\n\n`])
})

test('what can’t be done now says why, and stays where it is', async () => {
  const bench = await showBench()
  await bench.open('a')
  // A running turn makes compacting unavailable without removing the command from the list.
  await bench.beginTurn('a')
  await openPalette()
  await keys('compact')
  await expect.poll(() => highlighted()?.dataset.paletteRow).toBe('conversation.compact')
  const reason = document.getElementById(highlighted()!.getAttribute('aria-describedby')!)
  expect([highlighted()!.ariaDisabled, reason?.textContent]).toEqual(['true', expect.stringMatching(/work/)])
  // The item has a reason, so `pick` returns null and the palette stays open.
  await keys('{Enter}')
  expect(one('[data-palette]')).not.toBeNull()
})

test('a project of this computer is found by its folder, and the window goes there', async () => {
  addLocalProject('/home/ann/tidepool', null)
  // Local projects are listed only where the host has `openFolder`. Its true lets the entry go on
  // to a new conversation, seen below as an `activeId` of null.
  const openFolder = vi.fn(async () => true)
  const bench = await showBench(undefined, { openFolder })
  await bench.open('a')
  await openPalette()
  await keys('tidep')
  await expect.poll(() => rows('projects_cached')).toHaveLength(1)
  while (!highlighted()?.dataset.paletteProject) await keys('{ArrowDown}')
  await keys('{Enter}')
  await expect
    .poll(() => [openFolder.mock.calls, bench.context().app.activeId])
    .toEqual([[['/home/ann/tidepool']], null])
})

// 'exp' gets 5 for beginning the label and 4 for beginning a word. 'port' lies inside a word: 3.
// 'up' is nowhere, so 'tide up' fails as a whole. '/exp' gives 10 − 6/100 = 9.94, the full name
// 20. 'mcp' is only a term: 2.
test.each([
  ['exp', 'Export', 9],
  ['set', 'Open settings', 4],
  ['port', 'Export', 3],
  ['tide up', 'Tide table', null],
  ['/exp', 'Anything', 9.94],
  ['/export', 'Anything', 20],
  ['/', 'Anything', 9.94],
  ['mcp', 'Connectors', 2],
] as const)('%j against %j scores %j', (query, label, score) =>
  expect(paletteScore(query, { label, slash: ['export'], terms: ['mcp'] })).toBe(score),
)

// Runs of signs and spaces shrink to one space, and none is left at the ends.
test('words are compared without signs', () =>
  expect(normalizePaletteText('  Fix: login-form (#12) ')).toBe('fix login form 12'))
