/*
 * Checks which texts count as files of one folder, and at which line. Two tables cover links and
 * inline code, each answer shortened to path and line. The other tests cover the folding of case,
 * the limits of the search in plain text, and the cells and modifier of terminal links.
 */
import { expect, test, vi } from 'vitest'
import { type FileRef, findFileRefs, parseCodeFileRef, parseFileHref, resolveWorkspaceFile } from './fileRefs.ts'
import { type TerminalLink, TerminalLinkProvider } from './terminalLinks.ts'

const folder = '/work/app'
const short = (ref: FileRef | null) => ref && `${ref.path}${ref.line ? ` ${ref.line}` : ''}`

// `a.rs:12` fails because `a.rs:` reads like a scheme, which a slash before the colon prevents.
// `notes.xyz` needs a folder before it, as its extension isn't a known one.
test.each([
  ['/work/app/src/main.rs#L40', 'src/main.rs 40'],
  ['file://localhost/work/app/src/main.rs:7', 'src/main.rs 7'],
  ['src/lib.rs?plain#L10-L20', 'src/lib.rs 10'],
  ['src/lib.rs#L0', 'src/lib.rs'],
  ['src/a%20b.rs:12:3', 'src/a b.rs 12'],
  ['README.md', 'README.md'],
  ['docs/notes.xyz', 'docs/notes.xyz'],
  ['notes.xyz', null],
  ['a.rs:12', null],
  ['/work/app2/x.rs', null],
  ['/work/app/../x.rs', null],
  ['%2e%2e/x.rs', null],
  ['./C:/x.rs', null],
  ['~/x.rs', null],
  ['file:///etc/passwd', null],
  ['file://host/work/app/x.rs', null],
  ['src/%.rs', null],
])('the link %s leads to %s', (href, file) => expect(short(parseFileHref(href, folder))).toBe(file))

// A line of 0 spoils the whole reference here, whereas the link `src/lib.rs#L0` above only loses
// its line.
test.each([
  ['src/a.rs:12', 'src/a.rs 12'],
  ['src/a.rs#L3C4', 'src/a.rs 3'],
  ['Cargo.toml', 'Cargo.toml'],
  ['go.mod', 'go.mod'],
  ['a.rs:12', null],
  ['src/a.rs:0', null],
  ['cat src/a.rs', null],
  ['$HOME/a.rs', null],
  ['file:src/a.rs', null],
])('the code %s names %s', (code, file) => expect(short(parseCodeFileRef(code, folder))).toBe(file))

test('case counts on Linux alone', () => {
  expect(resolveWorkspaceFile('/work/app/a.rs', '/Work/App', true)).toBe('a.rs')
  expect(resolveWorkspaceFile('/work/app/a.rs', '/Work/App', false)).toBeNull()
  // Drives fold case whatever the flag says, and the answer keeps the case of the reference.
  expect(resolveWorkspaceFile('c:\\work\\A.rs', 'C:\\Work\\', false)).toBe('A.rs')
  expect(resolveWorkspaceFile('d:/work/a.rs', 'C:/work', false)).toBeNull()
})

test('plain text gives its references, within limits', () => {
  expect(findFileRefs('see src/a.rs:12:5, not https://h/(a.rs:1) or b.rs:0', folder)).toEqual([
    { text: 'src/a.rs:12:5', path: 'src/a.rs', line: 12, column: 5, startIndex: 4, endIndex: 17 },
  ])
  // These are 490 characters, so it is the number of references that ends the search, not the
  // length of the line.
  expect(findFileRefs('a.rs:1 '.repeat(70), folder)).toHaveLength(64)
  // The reference begins just behind the last character that is searched.
  expect(findFileRefs(`${' '.repeat(4096)}a.rs:1`, folder)).toEqual([])
})

test('a link in a terminal lies over its cells, and needs the modifier', () => {
  // The wide character fills two cells, the second one empty, and the space a third. So the six
  // characters of `a.rs:1` lie in cells 4 to 9, counted from one.
  const cells = ['界', '', ...' a.rs:1']
  const row = {
    translateToString: () => cells.join(''),
    getCell: (at: number) => ({ getChars: () => cells[at] ?? '', getWidth: () => [2, 0][at] ?? 1 }),
  }
  const opened = vi.fn()
  let links: TerminalLink[] | undefined
  TerminalLinkProvider({ buffer: { active: { getLine: () => row } } }, () => folder, opened, {
    mac: true,
  }).provideLinks(3, (found) => (links = found))

  expect(links?.[0]?.range).toEqual({ start: { x: 4, y: 3 }, end: { x: 9, y: 3 } })
  // With `mac` set, Ctrl doesn't count as the modifier.
  links?.[0]?.activate(new MouseEvent('click', { ctrlKey: true }))
  expect(opened).not.toHaveBeenCalled()
  links?.[0]?.activate(new MouseEvent('click', { metaKey: true }))
  expect(opened).toHaveBeenCalledOnce()
})
