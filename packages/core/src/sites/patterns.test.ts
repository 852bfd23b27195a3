import { expect, test } from 'vitest'
import { compileUrlPattern, matchUrlPattern, plainPath, readWebAddress } from './patterns.ts'

test.each<[pattern: string, matches: string[], others: string[]]>([
  ['*.example.com', ['https://a.b.example.com/x'], ['https://example.com/', 'https://badexample.com/']],
  ['example.com', ['http://EXAMPLE.com./', 'https://example.com:8443/a'], ['https://www.example.com/']],
  ['https://example.com:443', ['https://example.com/'], ['http://example.com:443/']],
  ['localhost:*', ['http://localhost:3000/a', 'http://localhost/'], ['http://127.0.0.1/']],
  ['[::1]:80', ['http://[::1]/'], ['http://[::1]:81/']],
  ['example.com/docs', ['https://example.com/docs?a=1'], ['https://example.com/docs/', 'https://example.com/docs/a']],
  ['example.com/docs/*', ['https://example.com/docs/', 'https://example.com/docs/a/b'], ['https://example.com/docs']],
  [
    'example.com/*/edit*',
    ['https://example.com/a/edit', 'https://example.com/a/b/edit?x'],
    ['https://example.com/edit'],
  ],
  ['example.com?id=*', ['https://example.com/?id=7'], ['https://example.com/?x=1&id=7']],
  ['example.com/(a|b)', [], ['https://example.com/a']],
])('%s', (text, matches, others) => {
  const pattern = compileUrlPattern(text)!
  const found = [...matches, ...others].filter((address) => matchUrlPattern(pattern, readWebAddress(address)!))
  expect(found).toEqual(matches)
})

test('what is no pattern is refused', () => {
  const wrong = [
    '',
    'a b.com',
    'a.com#x',
    'me@a.com',
    'a.com\\b',
    'a.*.com',
    '*.10.0.0.1',
    '*.[::1]',
    'a.com:0',
    'a.com:65536',
  ]
  const others = ['a.com:', 'ftp://a.com', 'mailto:a', '.a.com', 'a..com', 'a%2e.com', '*', `${'a'.repeat(253)}.com`]
  expect([...wrong, ...others].filter(compileUrlPattern)).toEqual([])
})

test('many stars take no longer than few', () => {
  const pattern = compileUrlPattern(`example.com/${'*a'.repeat(60)}*b`)!
  const began = performance.now()
  expect(matchUrlPattern(pattern, readWebAddress(`https://example.com/${'a'.repeat(2000)}`)!)).toBe(false)
  expect(performance.now() - began).toBeLessThan(1_000)
})

test('a path has one plain spelling', () => {
  expect(['/%61dmin', '//admin', '/%zz/%61', '/a%0Ab'].map(plainPath)).toEqual(['/admin', '/admin', '/%zz/a', '/a\nb'])
})
