/*
 * Checks what the first route of createModels answers when its Engine cannot be started, when it
 * is there, and when it is slow to start. A small HTTP server plays the Engine. The three calls
 * build on each other: the first finds nothing known and complains, the second learns the models,
 * and the third has to give the same answer again.
 */
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import type { Machine } from '#platform/computers/machine.ts'
import { createModels } from './models.ts'

test('nobody waits for an Engine to say again which models there are', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'models-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  mkdirSync(join(folder, 'models'))
  const clock = createTestClock()
  const complaints: string[] = []
  // Makes new models each time over the same folder, so what the last call knows has to outlast
  // the object that learned it.
  const ask = async (launch: () => Promise<Machine>) => {
    const { routes } = createModels({ folder, clock, launch, log: (line) => complaints.push(line) })
    return (await routes[0]!.handle({} as never)).body
  }
  const mine = { id: 'mine', display_name: 'Mine', has_model_catalog: null, credentialState: 'no_auth' }
  const locked = { ...mine, id: 'locked', credentialState: 'missing' }
  const answers: Record<string, object> = {
    '/v1/providers': { providers: [mine, locked] },
    '/v1/config': { provider: 'locked', model: 'large' },
    '/v1/providers/mine/models': { models: [{ id: 'small' }] },
  }
  const server = createServer(({ url }, response) => {
    // A path without an answer of its own, such as the models of locked, gets an empty list.
    response.end(JSON.stringify(answers[url!.split('?')[0]!] ?? { models: [] }))
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  onTestFinished(() => void server.close().closeAllConnections())
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const engine = { url, token: 'x', ended: new Promise(() => {}), stop: async () => {} } as unknown as Machine
  expect(await ask(() => Promise.reject(new Error('No room')))).toMatchObject({ error: {} })
  expect(complaints).toEqual([expect.stringContaining('No room')])
  const told = await ask(async () => engine)
  expect(told).toMatchObject({
    runtimeProviders: [{ id: 'mine', models: ['small'] }],
    // It tells its models only to who has a key; its owner has named one.
    providers: [{ id: 'locked', models: ['large'] }],
  })
  // This launch never ends, so waiting for it would let the test run into its timeout.
  expect(await ask(() => new Promise(() => {}))).toEqual(told)
})
