/*
 * Tests the files pane in a real browser against a disk held in memory. showFiles puts the files
 * on that disk, lays its own answers for git, file search and folder listings over the engine's,
 * and opens the pane; the tests then work it by mouse and keyboard. They look at the rows in the
 * document, at the work pane's store for what was opened, and at the disk's log for what was
 * written. Since drawing and answers come later, most expectations poll.
 */
import { beforeEach, expect, it } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { hostState } from '#renderer/foundation/state/testing/world.ts'
import { createDisk } from '#renderer/panes/editor/testing/disk.ts'
import { one, showPanel, tab } from '#renderer/panes/panel/testing/panel.tsx'
import './register.ts'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { showTextSearch } from '#renderer/shell/actions/slots.ts'
import { setFilesMode, WorkPaneStore } from '#renderer/shell/stores/workPane.ts'

const row = (path: string) => one(`[data-file-path="${path}"]`)
/**
 * The rows in document order, and just those that are drawn: in a long list that is a small part
 * of the files.
 */
const paths = () =>
  [...document.querySelectorAll<HTMLElement>('[data-file-path]')].map(({ dataset }) => dataset.filePath)
const button = (name: string) => page.getByRole('button', { name, exact: true })
const focused = () => (document.activeElement as HTMLElement).dataset.filePath

interface Options {
  status?: Record<string, string>
  host?: Partial<HostApi>
}

/** The folders that the files lie in are there too. */
async function showFiles(files: Record<string, string>, { status = {}, host }: Options = {}) {
  const disk = createDisk(files)
  const state = hostState()
  // Given to the panel before it is shown, unlike the answers below, which are put in afterwards.
  const answers = { 'GET /v1/runtime/info': { capabilities: { thread_scoped_git_writes: true } } }
  const shown = await showPanel({ state, answers, listing: { workspace: state.workspace }, ...(host && { host }) })
  disk.serve(shown.world)
  // Taken after the disk has begun to serve, so whatever the new answer doesn't handle falls
  // through to what was there by then.
  const { answer } = shown.world
  // The folders whose listing was requested, in order, with '' for the root. A test can tell from
  // its length whether the pane still asks.
  const asked: string[] = []
  shown.world.answer = (line, request) => {
    // The line is a method, a space and a path. The base is there because URL can't parse a path
    // alone.
    const { pathname, searchParams } = new URL(line.slice(line.indexOf(' ') + 1), 'http://engine')
    if (request.method !== 'GET') return answer(line, request)
    if (pathname === '/v1/git') {
      const changed = Object.entries(status).map(([path, status]) => ({ path, status }))
      return ok({ git_repo: true, files: changed })
    }
    if (pathname === '/v1/workspace/files/search') {
      return ok({ paths: [...disk.files.keys()].filter((path) => path.includes(searchParams.get('q') ?? '')) })
    }
    if (pathname !== '/v1/workspace/files') return answer(line, request)
    const folder = searchParams.get('path') ?? ''
    asked.push(folder)
    return listFolder([...disk.files.keys()], folder)
  }
  // Comes last, so that the pane's first requests already meet the answers above.
  tab('files').click()
  return { ...shown, ...disk, asked }
}

/**
 * Makes one level of a tree out of flat paths. For 'src/app.ts' and 'src/ui/button.ts' the folder
 * 'src' gives app.ts as a file and ui as a directory; the root gives just src.
 */
function listFolder(all: readonly string[], folder: string) {
  // Stays '' for the root, which each path starts with. The slash keeps 'src' from taking in
  // 'src2/a.ts'.
  const start = folder && `${folder}/`
  const inside = all.filter((path) => path.startsWith(start)).map((path) => path.slice(start.length).split('/'))
  // A folder exists here only through the files in it. The root may be empty without being
  // refused.
  if (folder && inside.length === 0) return refusal(404)
  // The map folds repeated names into one entry: ten files below 'ui' are still one directory.
  const entries = new Map(inside.map(([name, ...below]) => [name, below.length > 0 ? 'directory' : 'file']))
  return ok({ entries: [...entries].map(([name, kind]) => ({ name, path: start + name, kind })), truncated: false })
}

// The mode lives in a store outside the component, so a test that ends in the search would leave
// it to the next one.
beforeEach(() => setFilesMode('tree'))

it('is a tree that one walks by keyboard, and opens files from', async () => {
  await showFiles({ 'src/app.ts': '', 'src/ui/button.ts': '', 'README.md': '', '.github/ci.yml': '', 'docs/a.md': '' })
  // Folders stand before files, although README.md comes earlier on the disk.
  await expect.poll(paths).toEqual(['.github', 'docs', 'src', 'README.md'])
  row('.github')!.focus()
  // The letter jumps to the row that begins with it, and the arrow opens that folder.
  await userEvent.keyboard('s{ArrowRight}')
  await expect.poll(paths).toEqual(['.github', 'docs', 'src', 'src/ui', 'src/app.ts', 'README.md'])
  expect([focused(), row('src')!.ariaExpanded, row('src/app.ts')!.ariaLevel]).toEqual(['src', 'true', '2'])
  // On an open folder the right arrow goes to its first child, src/ui, and one down is src/app.ts.
  await userEvent.keyboard('{ArrowRight}{ArrowDown}')
  expect(focused()).toBe('src/app.ts')
  await userEvent.keyboard('{ArrowLeft}')
  expect(focused()).toBe('src')
  // The first key closes src, so that End lands on README.md as the last row.
  await userEvent.keyboard('{ArrowLeft}{End}{Enter}')
  await expect.poll(() => WorkPaneStore.getState().editorPath).toBe('README.md')
})

it('draws only what is in sight of a folder with 20,000 files, and keeps the keyboard in it', async () => {
  await showFiles(Object.fromEntries(Array.from({ length: 20_000 }, (_, at) => [`file${at}.txt`, ''])))
  await expect.poll(() => row('file0.txt')).not.toBeNull()
  row('file0.txt')!.focus()
  await userEvent.keyboard('{End}')
  await expect.poll(focused).toBe('file19999.txt')
  expect(paths().length).toBeLessThan(80)
  // Scrolls the focused row far out of sight. It has to keep the focus even so, or the next key
  // would go nowhere.
  one('[role="tree"]')!.scrollTop = 0
  await expect.poll(() => row('file0.txt')).not.toBeNull()
  expect(focused()).toBe('file19999.txt')
})

it('a new file never takes the place of one that is there', async () => {
  const { files, log } = await showFiles({ 'src/app.ts': 'mine' })
  await expect.poll(paths).toEqual(['src'])
  // Choosing src makes it the folder for the new file: 'app.ts' typed below means src/app.ts.
  await userEvent.click(row('src')!.querySelector('span')!)
  await userEvent.click(button('New file'))
  await expect.poll(() => (document.activeElement as HTMLInputElement).placeholder).toBe('path/file.ts')
  await userEvent.keyboard('../x{Enter}')
  await expect.element(page.getByText('Enter a valid relative path')).toBeVisible()
  await userEvent.keyboard('{Control>}a{/Control}app.ts{Enter}')
  await expect.element(page.getByText('A file already exists at that path.')).toBeVisible()
  // Neither refused path may have written anything: the text is the old one and the log is empty.
  expect([files.get('src/app.ts'), log]).toEqual(['mine', []])
  await userEvent.keyboard('{Escape}')
  await expect.poll(focused).toBe('src')
  await userEvent.click(button('New file'))
  await expect.poll(() => document.activeElement?.tagName).toBe('INPUT')
  // The folder ui doesn't exist yet; it comes into being with the file.
  await userEvent.keyboard('ui/new.ts{Enter}')
  await expect.poll(() => WorkPaneStore.getState().editorPath).toBe('src/ui/new.ts')
  expect(log).toEqual(['src/ui/new.ts'])
})

it('a new folder opens and has the keyboard', async () => {
  const { log } = await showFiles({ 'a.ts': '' })
  await expect.poll(paths).toEqual(['a.ts'])
  await userEvent.click(button('New folder'))
  await userEvent.keyboard('docs/{Enter}')
  await expect.poll(focused).toBe('docs')
  // A folder is made by writing .gitkeep in it, and the slash typed at the end does no harm.
  expect([log, row('docs')!.ariaExpanded]).toEqual([['docs/.gitkeep'], 'true'])
})

it('finds files by name and marks those that have changed', async () => {
  await showFiles({ 'src/app.ts': '', 'b.ts': '' }, { status: { 'b.ts': 'untracked' } })
  await expect.poll(() => row('b.ts')?.querySelector('[data-file-status]')?.textContent).toBe('U')
  const field = page.getByRole('textbox', { name: 'Find files' })
  await userEvent.type(field, 'app{Enter}')
  await expect.poll(() => WorkPaneStore.getState().editorPath).toBe('src/app.ts')
  tab('files').click()
  await userEvent.fill(field, 'zzz')
  await userEvent.click(button('Reset filters'))
  await expect.poll(paths).toEqual(['src', 'b.ts'])
})

it('follows what happens to the folder, and out of sight asks nothing', async () => {
  const { asked, files, world } = await showFiles({ 'a.ts': '' })
  await expect.poll(paths).toEqual(['a.ts'])
  // Changes the disk behind the pane's back. Nothing tells it so until the window's focus event
  // makes it look again.
  files.set('b.ts', '')
  dispatchEvent(new Event('focus'))
  await expect.poll(paths).toEqual(['a.ts', 'b.ts'])
  tab('overview').click()
  await expect.poll(() => one('[data-pane="files"]')?.checkVisibility()).toBe(false)
  // Counted once the pane is hidden, so that requests from before don't matter. The wait below
  // gives a wrong one time to arrive.
  const before = asked.length
  dispatchEvent(new Event('focus'))
  await world.settle(50)
  expect(asked.length).toBe(before)
})

it('searches as one types: plain words by the host, patterns in the files, and a bad one never holds the window', async () => {
  const searched: unknown[] = []
  const host: Partial<HostApi> = {
    async searchWorkspaceText(query, options) {
      searched.push([query, options?.folder])
      // Finds nothing for other queries but says it stopped early, which leads to the notice about
      // files not searched.
      if (query !== 'offset.b') return { matches: [], truncated: true }
      return { matches: [{ path: 'a.ts', line: 1, column: 3, text: '  offset.b' }], truncated: false }
    },
  }
  const files = {
    'a.ts': '  offset.b\nno\n',
    'src/b.ts': `const a = 1\r\n${'a'.repeat(60)}!\n`,
    'c.md': 'offset_b',
    'long.txt': 'line\n'.repeat(300),
  }
  await showFiles(files, { host })
  await expect.poll(paths).toEqual(['src', 'a.ts', 'c.md', 'long.txt'])
  showTextSearch(() => {})
  await expect.poll(() => document.activeElement?.ariaLabel).toBe('Search in files')
  await userEvent.keyboard('offset.b')
  const marks = () => [...document.querySelectorAll('mark')].map(({ textContent }) => textContent)
  await expect.poll(marks).toEqual(['offset.b'])
  // Looks at the last call, since a search may already have started while the words were being
  // typed.
  expect(searched.at(-1)).toEqual(['offset.b', '/work'])
  const field = page.getByRole('textbox', { name: 'Search in files' })
  await userEvent.fill(field, 'elsewhere')
  await expect.element(page.getByText('No matches, but not all files were searched.')).toBeVisible()

  await userEvent.click(button('Regex'))
  await userEvent.fill(field, 'offset.b')
  // As a pattern the dot stands for any character, so 'offset_b' in c.md matches as well.
  await expect.poll(marks).toEqual(['offset.b', 'offset_b'])
  await userEvent.fill(field, '(a+)+$')
  // Lets the costly pattern get going. The steps after it can pass only if the window still
  // responds.
  await new Promise((done) => setTimeout(done, 500))
  await userEvent.fill(field, '(')
  await expect.element(page.getByText('Invalid regular expression', { exact: true })).toBeVisible()
  await userEvent.fill(field, '^line')
  await expect.element(page.getByText('Only the first 200 matches are shown.')).toBeInTheDocument()
  // Matches in spite of the capitals, because case doesn't count unless its switch is on, and '$'
  // has to hold before '\r\n'.
  await userEvent.fill(field, 'CONST.*1$')
  await expect.poll(marks).toEqual(['const a = 1'])

  await userEvent.keyboard('{ArrowDown}{ArrowRight}{Enter}')
  const { editorPath, editorLine } = WorkPaneStore.getState()
  expect([editorPath, editorLine]).toEqual(['src/b.ts', 1])
})
