/*
 * Checks single rules that begin in /w against paths they must cover and paths they must not, then
 * checks that oversized patterns are done within two seconds. A failing row shows the very paths
 * that were judged wrongly.
 */
import { expect, it } from 'vitest'
import { createGlobs } from './globs.ts'

it.each<[string, string, string]>([
  ['**/.env', '/w/.env /w/a/b/.env /w/.env/x /w/.ENV', '/w/.envrc /w/a.env /v/.env /w'],
  ['**/.env.*', '/w/.env.local /w/a/.env.', '/w/.env'],
  ['secrets', '/w/secrets /w/secrets/a/b', '/w/a/secrets /w/secrets2'],
  ['docs/**', '/w/docs /w/docs/a', '/w/a/docs'],
  ['**/**', '/w/a', '/w'],
  ['*/key-?.pem', '/w/a/key-1.pem', '/w/key-1.pem /w/a/b/key-1.pem /w/a/key-10.pem'],
  ['**/test/**/*.{pem,key}', '/w/test/a.key /w/x/test/y/z/a.pem', '/w/a.key /w/test/a.pub'],
  ['*', '/w/a /w/.b/c', '/w'],
  ['[a-c_]x[!0-9]', '/w/bxy /w/_xy', '/w/dxy /w/ax1 /w/-xy'],
  ['a*b*c', '/w/abc /w/aXbcbYc', '/w/abcd /w/acb'],
  ['\\*', '/w/*', '/w/a'],
  ['e\u0301', '/w/\u00e9', '/w/e'],
])('%s covers %s, not %s', (pattern, covered, others) => {
  const { covers } = createGlobs([{ from: '/w', pattern }])
  expect(covered.split(' ').filter((path) => !covers(path))).toEqual([])
  expect(others.split(' ').filter(covers)).toEqual([])
})

// All four stay just below the 4096 characters at which a pattern is given up unread. Braces
// double the patterns each round, and at 512, more than 500, a plain "*" takes their place.
it.each([
  ['stars', `${'*a'.repeat(2000)}`],
  ['depths', `${'**/a/'.repeat(800)}b`],
  ['braces', `${'{a,b}'.repeat(800)}`],
  ['commas', `{${','.repeat(4000)}`],
])('is through at once, however many %s there are', (_, pattern) => {
  const began = performance.now()
  createGlobs([{ from: '/w', pattern }]).covers(`/w${`/${'a'.repeat(250)}`.repeat(30)}`)
  expect(performance.now() - began).toBeLessThan(2000)
})
