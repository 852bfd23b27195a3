import { expect, test } from 'vitest'
import { EngineHandshakeError, createEngineProbes, isSupportedEngineVersion, loopbackEngineUrl } from './handshake.ts'
import { createStillWorld } from './testing/world.ts'

const endpoint = new URL('http://127.0.0.1:4000/')

test.each([
  ['0.10.3', true],
  ['0.10.3-beta.1', true],
  ['0.10.0', true],
  ['0.10.0+build-7', true],
  ['0.10.0-rc.1', false],
  ['0.10.1-', false],
  ['0.010.1', false],
  ['0.10.01', false],
  ['0.11.0', false],
  ['1.10.1', false],
])('version %s is supported: %s', (version, supported) => {
  expect(isSupportedEngineVersion(version)).toBe(supported)
})

test.each([
  ['http://127.0.0.1:4000/', true],
  ['http://127.0.0.2:4000', true],
  ['http://[::1]:4000/', true],
  ['http://localhost:4000/', false],
  ['http://127.0.0.1.example:4000/', false],
  ['http://127.0.0.1/', false],
  ['http://name:word@127.0.0.1:4000/', false],
  ['http://127.0.0.1:4000/v1', false],
  ['http://127.0.0.1:4000/?', false],
  ['https://127.0.0.1:4000/', false],
])('%s is an Engine’s address: %s', (text, is) => {
  expect(loopbackEngineUrl(text) !== null).toBe(is)
})

test.each([
  [{}, null],
  [{ ridavuz_version: '0.9.9' }, EngineHandshakeError],
  [{ runtime_api_version: '2.0' }, EngineHandshakeError],
  [
    { capabilities: { threads: true, turns: false, event_replay: true, turn_operation_idempotency: true } },
    EngineHandshakeError,
  ],
  [{ auth_required: false }, Error],
  [{ port: 4001 }, Error],
  [{ bind_host: '0.0.0.0' }, Error],
  [{ service: 'other' }, Error],
  [{ capabilities: undefined }, Error],
  [{ more: 'x'.repeat(66_000) }, Error],
])('an Engine that says %o of itself', async (info, refusal) => {
  const { needs, world } = createStillWorld()
  world.info = info
  const answer = await createEngineProbes(needs)
    .checkEngineHandshake(endpoint, 'key')
    .catch((error) => error)
  if (!refusal) return expect(answer).toEqual({ version: '0.10.5', commit: null })
  expect(answer).toBeInstanceOf(Error)
  expect(answer instanceof EngineHandshakeError).toBe(refusal === EngineHandshakeError)
})

test('who doesn’t answer in time, or answers something else, is described and waited for no longer', async () => {
  const { needs, clock } = createStillWorld()
  needs.fetch = (_, options) =>
    new Promise((_, failed) => options?.signal?.addEventListener('abort', () => failed(options.signal?.reason)))
  const probes = createEngineProbes(needs)
  const answers = [probes.probeEngineToken(endpoint, 'key'), probes.probeEngineHealth(endpoint, 2000)]
  await clock.advance(2000)
  expect(await Promise.all(answers)).toEqual(['unavailable', 'Error: no answer within 2000 ms'])

  for (const [answer, token, health] of [
    [() => new Response('', { status: 403 }), 'rejected', 'HTTP 403'],
    [() => new Response('', { status: 500 }), 'unavailable', 'HTTP 500'],
    [() => Response.json({ status: 'ok', service: 'other' }), 'accepted', 'invalid response'],
    [() => new Response('x'.repeat(1025)), 'accepted', 'Error: response too large'],
  ] as const) {
    needs.fetch = async () => answer()
    const now = createEngineProbes(needs)
    expect([await now.probeEngineToken(endpoint, 'key'), await now.probeEngineHealth(endpoint, 1)]).toEqual([
      token,
      health,
    ])
  }
})
