/*
 * Checks which requests of a page pass `isRouteAllowed`, and that an encoded id stays within one
 * segment of a path. One table carries the expected answer with each request; the other crosses
 * odd spellings of a path with actions and methods, and expects that none passes. Both run against
 * the real route lists, so a change there can turn a row.
 */
import { expect, test } from 'vitest'
import { encodePathSegment, isRouteAllowed } from './allowed.ts'

// The last row fails by length alone: 12 characters of "/v1/threads/" and 2048 of an otherwise
// fitting id make 2060, above the limit of 2048.
test.each([
  // The query is the service's matter …
  ['yes', 'engine GET /v1/workspace/files/read?path=../../etc/passwd'],
  ['yes', 'engine GET /v1/threads/th_1:a@b~c.d-e'],
  ['yes', 'engine POST /v1/threads'],
  ['yes', 'platform POST /v1/threads'],
  ['yes', 'platform GET /api/data/export'],
  // … but must not look like another place, or end the line.
  ['no', 'engine GET /v1/workspace/files/read?path=a//b'],
  ['no', 'engine GET /v1/workspace/files/read?path=a b'],
  ['no', 'engine GET /v1/workspace/files/read?path=a\t'],
  ['no', 'engine GET /v1/workspace/files/read?path=a#b'],
  ['no', 'engine GET /v1/workspace/files/read?path=a\\b'],
  ['no', 'platform GET /v1/threads'],
  ['no', 'engine get /v1/threads'],
  ['no', 'engine DELETE /v1/threads'],
  ['no', 'engine GET /v1/threads/'],
  ['no', 'engine GET /v1/threads/a/'],
  ['no', 'engine GET /v1/threads/a%2fb'],
  ['no', 'engine GET /v1/threads/%2e%2e'],
  ['no', 'engine GET /v1/threads/..'],
  ['no', 'engine GET /v1/threads/.'],
  ['no', 'engine GET /v1/threads/a..b'],
  ['no', 'engine GET //v1/threads'],
  ['no', 'engine GET /v1/threads/a\n'],
  ['no', 'engine GET /v1/threads/a/events'],
  ['no', 'engine GET x/v1/threads'],
  ['no', 'platform POST /api/data/delete-account'],
  ['no', `engine GET /v1/threads/${'a'.repeat(2048)}`],
])('%s: %s', (answer, request) => {
  // `[\s\S]*` and not `.*`, so that a row whose path holds a line break still comes apart and
  // reaches the check.
  const [, target, method, path] = /^(\w+) (\w+) ([\s\S]*)$/.exec(request)!
  expect(isRouteAllowed(target as 'engine', method!, path!)).toBe(answer === 'yes')
})

// There the Engine gives out the person's access tokens, which no page may ever have.
test.each([
  '/v1/account/',
  '/V1/Account/',
  '//v1/account/',
  '/v1//account/',
  '/v1/account//',
  '/v1/%61ccount/',
  '/v1%2Faccount%2F',
  '/v1/./account/',
  '/v1/%2e/account/',
  '/v1/threads/../account/',
  '/v1/threads/%2E%2e/account/',
  '/v1/threads/..%2faccount/',
  '/v1\\account\\',
  '/v1/acc\tount/',
])('no page gets to the account by %j', (way) => {
  const asked = ['status', 'lease', 'claim', 'import', 'session'].flatMap((place) =>
    ['GET', 'POST', 'PATCH', 'PUT', 'DELETE'].map((method) => [method, way + place] as const),
  )
  // Compared as a list, so that a failure names the method and path that got through.
  expect(asked.filter((request) => isRouteAllowed('engine', ...request))).toEqual([])
})

test('an id stays one readable segment', () => {
  expect(encodePathSegment('run:1@host')).toBe('run:1@host')
  // The percent sign is encoded too: "%3a" in an id becomes "%253a" and isn't mistaken for an
  // encoded colon.
  expect(encodePathSegment('a/b c?d#e%3a')).toBe('a%2Fb%20c%3Fd%23e%253a')
})
