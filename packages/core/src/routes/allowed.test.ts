import { expect, test } from 'vitest'
import { encodePathSegment, isRouteAllowed } from './allowed.ts'
import { engineRoutes } from './engine.ts'
import { platformRoutes } from './platform.ts'

test('228 routes of the Engine, 126 of the platform', () => {
  const count = (routes: Record<string, string>) =>
    Object.values(routes).reduce((sum, methods) => sum + methods.split(' ').length, 0)
  expect([count(engineRoutes), count(platformRoutes)]).toEqual([228, 126])
})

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
  const [, target, method, path] = /^(\w+) (\w+) ([\s\S]*)$/.exec(request)!
  expect(isRouteAllowed(target as 'engine', method!, path!)).toBe(answer === 'yes')
})

test('an id stays one readable segment', () => {
  expect(encodePathSegment('run:1@host')).toBe('run:1@host')
  expect(encodePathSegment('a/b c?d#e%3a')).toBe('a%2Fb%20c%3Fd%23e%253a')
})
