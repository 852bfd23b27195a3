import { execFileSync } from 'node:child_process'
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { compileGlobFilters } from '#core/search/globs.ts'
import { systemClock } from '#core/clock.ts'
import { temporaryFolder } from '#main/files/testing.ts'
import { createProcesses } from '#main/run/processes.ts'
import { createTools } from '#main/run/tool.ts'
import { parseGitGrepOutput } from './gitGrep.ts'
import type { SearchOptions } from './query.ts'
import { createTextSearch } from './search.ts'

const clock = systemClock
const needs = { clock, processes: createProcesses({ clock }) }

/** A folder with these files, in which git knows its way or doesn't. */
function start(files: Record<string, string | Buffer>, { git = false } = {}) {
  const root = temporaryFolder()
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true })
    writeFileSync(join(root, path), text)
  }
  if (git) execFileSync('git', ['init', '-q', root])
  const tools = createTools({ ...needs, environment: { PATH: process.env.PATH, HOME: root } })
  const { searchFolderText } = createTextSearch({ tools, clock })
  const find = async (query: string, options?: SearchOptions) => {
    const { matches, truncated } = await searchFolderText(root, query, options)
    const found = matches.map(({ path, line, column }) => `${path}:${line}:${column}`)
    return truncated ? [...found, '…'] : found
  }
  return { root, find, searchFolderText }
}

const files = {
  'b.txt': 'nothing\r\nSay Hello, hello\r\n',
  'a/x.md': 'hello_world\n',
  'a/deep/y.md': 'a.b hello\n',
  'c.txt': 'ha-hello\n',
}

test.each([true, false])('finds texts the same way with git and without (%s)', async (git) => {
  const { find, searchFolderText, root } = start(files, { git })
  const sorted = async (query: string, options?: SearchOptions) => (await find(query, options)).sort()
  expect(await sorted('HELLO')).toEqual(['a/deep/y.md:1:5', 'a/x.md:1:1', 'b.txt:2:5', 'c.txt:1:4'])
  expect(await sorted('hello', { caseSensitive: true, include: '*.txt' })).toEqual(['b.txt:2:12', 'c.txt:1:4'])
  expect(await sorted('hello', { wholeWord: true, exclude: 'a/deep/, c.txt' })).toEqual(['b.txt:2:5'])
  expect(await sorted('a.b')).toEqual(['a/deep/y.md:1:1'])
  expect(await sorted('a\\Wb|^ha', { regex: true })).toEqual(['a/deep/y.md:1:1', 'c.txt:1:1'])
  expect(await sorted('hello', { maxDepth: 0 })).toEqual(['b.txt:2:5', 'c.txt:1:4'])
  expect((await searchFolderText(root, 'say')).matches[0]!.text).toBe('Say Hello, hello')
  for (const query of ['  ', 'x'.repeat(257), 'a\0', 'none']) expect(await find(query)).toEqual([])
  expect(await find('(', { regex: true })).toEqual([])
  expect(await find('hello', { signal: AbortSignal.abort() })).toEqual([])
  expect(await searchFolderText(null, 'hello')).toEqual({ matches: [], truncated: false })
})

test('in a repository its own rules say what is left out, elsewhere ours do', async () => {
  const all = { '.gitignore': 'secret\n', secret: 'hello', 'dist/a.js': 'hello' }
  expect(await start(all, { git: true }).find('hello')).toEqual(['dist/a.js:1:1'])
  expect(await start(all).find('hello')).toEqual(['secret:1:1'])
})

test('names files from the folder on and as they are, whatever the person has set for git', async () => {
  const { root, searchFolderText } = start({ 'inner/10:30 "a"\tb.txt': 'hello' }, { git: true })
  execFileSync('git', ['config', 'grep.fullName', 'true'], { cwd: root })
  const { matches } = await searchFolderText(join(root, 'inner'), 'hello')
  expect(matches.map(({ path }) => path)).toEqual(['10:30 "a"\tb.txt'])
})

test.each([true, false])('tells when there is more than it lists (git: %s)', async (git) => {
  const lines = (count: number) => ({ 'a.txt': `${'x'.repeat(300)}\n`.repeat(count) })
  expect((await start(lines(200), { git }).find('x')).length).toBe(200)
  const { find, searchFolderText, root } = start(lines(201), { git })
  expect((await find('x')).slice(199)).toEqual(['a.txt:200:1', '…'])
  expect((await searchFolderText(root, 'x')).matches[0]!.text).toBe(`${'x'.repeat(240)}…`)
})

test('the walk reads small texts only, in order, and never leaves the folder', async () => {
  const { root, find } = start({
    'b/1.txt': 'hello',
    'a.txt': 'hello',
    'binary.dat': Buffer.from('hello\0'),
    'large.txt': 'hello '.repeat(100_000),
    'z.txt': 'hello',
  })
  const outside = start({ 'x.txt': 'hello' }).root
  symlinkSync(outside, join(root, 'link'))
  expect(await find('hello')).toEqual(['a.txt:1:1', 'z.txt:1:1', 'b/1.txt:1:1'])
  expect(await find('hello', { maxFiles: 1 })).toEqual(['a.txt:1:1', '…'])
})

test('what git reports is taken only as a path in the folder', () => {
  const search = { root: '/w', filters: compileGlobFilters(), maxMatches: 9 }
  const lines = ['../x|1|1|a', '/etc/x|1|1|a', 'ok.txt|0|1|a', 'ok.txt|2|3|a:b\r', 'Binary file']
  const output = lines.join('\n').replaceAll('|', '\0')
  expect(parseGitGrepOutput(output, search).matches).toEqual([{ path: 'ok.txt', line: 2, column: 3, text: 'a:b' }])
})
