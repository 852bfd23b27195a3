import { expect, test } from 'vitest'
import { redactCredentials, redactNamedValue } from './credentials.ts'

test.each([
  ['bEaReR abc.d==', 'bEaReR [redacted]'],
  ['Basic usage: a basic example, basic auth/login', 'Basic usage: a basic example, basic auth/login'],
  ['Basic Options, basic one-time setup', 'Basic Options, basic one-time setup'],
  ['Basic\nBasic dXNlcjpwYXNz, Basic Og==', 'Basic\nBasic [redacted], Basic [redacted]'],
  ['Basic w7w6cMOkc3M basic _zpwYXNz...', 'Basic [redacted] basic [redacted]'],
  [
    'The bearer of news. Bearer Authentication: Bearer realm="a"',
    'The bearer of news. Bearer Authentication: Bearer realm="a"',
  ],
  [`bearer a1 Bearer my-pass Bearer ${'a'.repeat(20)}`, 'bearer [redacted] Bearer [redacted] Bearer [redacted]'],
  ['{"api-key": "a \\" b", "n": 1}', '{"api-key": [redacted], "n": 1}'],
  ["?my_token=a&b=c secret = 'd e'", '?my_token=[redacted]&b=c secret = [redacted]'],
  ['tokens_used: 5', 'tokens_used: 5'],
  ['Cookie: a=1; sid="x"; b=2\nHost: h', 'Cookie: [redacted]\nHost: h'],
  ["curl -H 'Authorization: Token x' h", "curl -H 'Authorization: [redacted]' h"],
  ['db://ann:$ecret@h', 'db://ann:[redacted]@h'],
  ['db://ann:pw@h', 'db://[redacted]@h'],
])('%j is shown as %j', (text, shown) => expect(redactCredentials(text)).toBe(shown))

test('the value of a secret name is hidden, whatever it is', () => {
  expect(redactNamedValue('myAccessKeyId', '5')).toBe('[redacted]')
  expect(redactNamedValue('note', 'passwd=5')).toBe('passwd=[redacted]')
})

test.each(['token', 'token ', 'token:"', '://a', 'basic ', 'cookie:='])(
  'a megabyte of %j holds nothing up',
  (piece) => {
    // The processor's time: on a busy machine the clock's says nothing.
    const start = process.cpuUsage()
    redactCredentials(piece.repeat(1_000_000 / piece.length))
    expect(process.cpuUsage(start).user / 1000).toBeLessThan(3000)
  },
)
