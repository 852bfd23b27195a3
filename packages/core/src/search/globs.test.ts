import { expect, test } from 'vitest'
import { compileGlobFilters, folderExcludedByGlobs, parseGlobList, pathPassesGlobs } from './globs.ts'

const files = ['a.md', 'docs/a.md', 'src/a.ts', 'src/deep/b.tsx', 'lib/src/c.ts', 'dist/x.js', 'a+b.ts']

test.each([
  ['', '', files],
  ['src/', '', ['src/a.ts', 'src/deep/b.tsx']],
  ['*.md', '', ['a.md', 'docs/a.md']],
  ['./**/src/*.{ts,tsx}', '', ['src/a.ts', 'lib/src/c.ts']],
  ['?.ts, a+b.ts', 'lib\\', ['src/a.ts', 'a+b.ts']],
  ['', '{dist,docs}/**,*.{ts,tsx}', ['a.md']],
  [' , ', '{', files],
])('“%s” without “%s”', (include, exclude, passing) => {
  const filters = compileGlobFilters(include, exclude)
  expect(files.filter((path) => pathPassesGlobs(path, filters))).toEqual(passing)
})

test('a folder is left out when all in it is', () => {
  const filters = compileGlobFilters('', 'docs/**, *.md')
  expect(['docs', 'src'].map((folder) => folderExcludedByGlobs(folder, filters))).toEqual([true, false])
  expect(parseGlobList('{a,b}{1,2}')).toEqual(['a1', 'a2', 'b1', 'b2'])
})
