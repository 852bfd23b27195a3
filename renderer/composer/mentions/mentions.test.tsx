/*
 * Checks mentions from both ends. The first tests call the pure functions that find the query at
 * the caret and choose the rows. The others type into a real composer whose Engine is faked, and
 * read the menu from the page. Since answers come later, they poll for what is offered before the
 * next key.
 */
import { expect, it } from 'vitest'
import { userEvent } from 'vitest/browser'
import { FolderFiles, FoundFiles } from '#core/engine/workspace.ts'
import type { RequestResult } from '#core/records/requests.ts'
import { all, later, one, showComposer } from '#renderer/composer/box/testing/composer.tsx'
import { ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { createWorld } from '#renderer/foundation/state/testing/world.ts'
import type { PersonView } from '#renderer/foundation/thread/types.ts'
import { mentionFileRows, mentionParticipants, mentionQueryAt } from './mentions.ts'

// The bar is the caret. Only what lies before it counts, an @ inside a word starts nothing, and a
// quoted name needs its closing quote and at least one letter.
it.each([
  ['@|', ''],
  ['see\n@src/a|bc', 'src/a'],
  ['me@home|', null],
  ['@a@b|', null],
  ['@"a|', null],
  ['@"|"', null],
  ['see @"my docs/a b|" now', 'my docs/a b'],
  [`@'the "best"/|'`, 'the "best"/'],
  ['@"a b.txt" and "c|"', null],
  ['@a |', null],
  ['|@a', null],
])('finds the query in %j', (marked, query) => {
  // The bar's index in the marked text is the caret's place once the bar is gone: "@|" becomes "@"
  // with the caret at 1.
  expect(mentionQueryAt(marked.replace('|', ''), marked.indexOf('|'))?.query ?? null).toBe(query)
})

// A slash at the end marks a folder. Folders are also derived from the paths of found files, and
// without a query only the folder's own entries are offered.
it.each([
  ['up', 'src/upload/ src/upload/parts/ src/upload/parts/a.ts src/b.ts'],
  ['SRC/', 'src/upload/ src/upload/parts/ src/upload/parts/a.ts src/b.ts'],
  ['src', 'src/ src/upload/ src/upload/parts/ src/upload/parts/a.ts src/b.ts'],
  ['', 'src/ a.md'],
])('offers folders first and no secrets for %j', (query, expected) => {
  // Mixes in secrets, an empty path and a number, which must all drop out. "up/id_rsa" must not
  // leave its folder "up/" behind either.
  const paths = ['src/upload/parts/a.ts', 'src/.env', '.git/up', 'up/id_rsa', 'up.pem', '', 7, 'src/b.ts']
  const entries = [{ path: 'src', kind: 'directory' }, { path: '.git', kind: 'directory' }, null, { path: 'a.md' }]
  const rows = mentionFileRows(query, { ...FolderFiles.parse({ entries }), ...FoundFiles.parse({ paths }) })
  expect(rows.map(({ path, dir }) => (dir ? `${path}/` : path)).join(' ')).toBe(expected)
})

it('offers the Vuzez first, and never the person who writes', () => {
  const people = [{ name: 'Ada', you: true }, { name: ' Bea ' }, { name: ' ' }] as PersonView[]
  const handles = (query: string) => mentionParticipants(people, 'Pearl', query).map(({ handle }) => handle)
  // "EA" finds the Vuzez by its name, Pearl, and Bea in any case and without her blanks. "b" fits
  // only Bea, and the blank name never appears.
  expect([handles(''), handles('EA'), handles('b')]).toEqual([['vuzez', 'Bea'], ['vuzez', 'Bea'], ['Bea']])
})

const offered = () => all('[data-mention]').map(({ dataset }) => dataset.mention)

/**
 * The top folder always holds just "docs"; `search` answers for every query that isn't empty.
 */
function showWithFiles(search: (query: string) => RequestResult | Promise<RequestResult>) {
  const world = createWorld()
  world.answer = (_line, { path }) => {
    const { pathname, searchParams } = new URL(path, 'http://engine')
    if (pathname === '/v1/workspace/files') return ok({ entries: [{ path: 'docs', kind: 'directory' }] })
    return pathname.endsWith('/files/search') ? search(searchParams.get('query')!) : undefined
  }
  return showComposer({}, { world })
}

it('walks into a folder and inserts a file in the middle of the draft, without sending', async () => {
  const { type, field, draft } = showWithFiles(() => ok({ paths: ['docs/a.md', 'docs/my plan.md'] }))
  await type('read end{ArrowLeft}{ArrowLeft}{ArrowLeft}@')
  await expect.poll(offered).toEqual(['docs'])
  await type('{Tab}')
  await expect.poll(offered).toEqual(['docs/a.md', 'docs/my plan.md'])
  // Up from the first row goes round to the last.
  await type('{ArrowUp}')
  expect(field().getAttribute('aria-activedescendant')).toBe(one('[data-mention="docs/my plan.md"]')?.id)
  await type('{Enter}to the ')
  // The name has a blank, so it is quoted, and the space after it lets the typing go on at once.
  expect([field().value, draft.getState().retryDraft]).toEqual(['read @"docs/my plan.md" to the end', null])
  expect(field().hasAttribute('aria-controls')).toBe(false)
})

it('goes on inside a folder with a blank in its name, by keys and by the menu', async () => {
  const { type, field } = showWithFiles(() => ok({ paths: ['my docs/one.txt'] }))
  await type('read @my')
  await expect.poll(offered).toEqual(['my docs', 'my docs/one.txt'])
  await type('{Enter}')
  // The caret stays before the closing quote, so the next letters narrow the search inside the
  // folder. Choosing a file moves it behind the quote.
  expect(field().value).toBe('read @"my docs/"')
  await expect.poll(offered).toEqual(['my docs/one.txt'])
  await type('one')
  expect(field().value).toBe('read @"my docs/one"')
  await type('{Enter}now')
  expect(field().value).toBe('read @"my docs/one.txt" now')
})

// The typed quote steps over the one that is there already and doesn't add a second.
it.each([
  ['a space', ' now'],
  ['the quote', '" now'],
])('leaves a folder in quotes with %s', async (_, keys) => {
  const { type, field } = showWithFiles(() => ok({ paths: ['my docs/one.txt'] }))
  await type('list @my')
  await expect.poll(offered).toContain('my docs')
  await type(`{Enter}${keys}`)
  expect(field().value).toBe('list @"my docs/" now')
})

it('closes with Escape until the next letter, and a click keeps the focus in the field', async () => {
  const { type, field } = showWithFiles(() => ok({ paths: ['abc'] }))
  await type('@a')
  await expect.poll(offered).toEqual(['abc'])
  await type('{Escape}')
  // Not polled: the menu must be gone at once.
  expect(offered()).toEqual([])
  await type('b')
  await expect.poll(offered).toEqual(['abc'])
  await userEvent.click(one('[data-mention]')!)
  expect([field().value, document.activeElement]).toEqual(['@abc ', field()])
})

it('stays open while it asks, and ignores an answer that was overtaken', async () => {
  const slow = later<RequestResult>()
  const answers: Record<string, string[]> = { a: ['abc', 'ax'], abc: ['abcd'] }
  const { type, world } = showWithFiles((query) => (query === 'ab' ? slow.promise : ok({ paths: answers[query] })))
  await type('@a')
  await expect.poll(offered).toEqual(['abc', 'ax'])
  await type('b')
  // Before the answer for "ab" is there, the old rows are narrowed: "abc" still fits, "ax"
  // doesn't.
  expect(offered()).toEqual(['abc'])
  // The slow request must have left before the next letter, or there would be nothing to overtake.
  // The "&" keeps "abc" from being counted.
  await expect.poll(() => world.fake.asked('query=ab&').length).toBe(1)
  await type('c')
  await expect.poll(offered).toEqual(['abcd'])
  slow.give(ok({ paths: ['abc-late'] }))
  // Gives the late answer time to arrive; a poll would pass before it did.
  await world.settle()
  expect(offered()).toEqual(['abcd'])
})

// The file lies in /work: there it is named relative to the folder, from /scratch by its whole
// path.
it.each([
  ['/work', '@src/a.ts'],
  ['/scratch', '@/work/src/a.ts'],
])('names an attached file from where the conversation works: %s', async (workspace, mention) => {
  const world = createWorld()
  const conversationId = `thr_${crypto.randomUUID()}`
  world.thread(conversationId, { workspace })
  const { draft, type, open, send } = showComposer({ conversationId }, { world })
  await open(conversationId)
  draft.setState({ items: [{ id: 'a', kind: 'file', name: 'a.ts', path: '/work/src/a.ts' }] })
  await type('look{Enter}')
  await expect.poll(() => send.mock.calls[0]?.[0]).toBe(`look\n\n${mention}`)
})
