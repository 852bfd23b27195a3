/*
 * Plays an Engine that keeps a list of catalogs, and checks which changes createMarketplaces asks
 * of it as the catalog appears, moves and changes. Requests that change the list are written down
 * in order; those that only read it aren't.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { Environment } from '#main/run/run.ts'
import { sendByFetch } from '#main/engine/send.ts'
import { createTestWindows } from '#main/windows/testing/windows.ts'
import { createMarketplaces } from './marketplaces.ts'

test('an Engine gets our catalog once, and again when it lies elsewhere or has changed', async () => {
  const world = createTestWindows()
  const project = world.folder('project')
  const window = await world.open(project)
  world.engines.of(project).becomes({ state: 'ready' })
  const environment: Environment = {}
  const asked: string[] = []
  let marketplaces: object[] = [{ name: 'mine', source_path: '/mine.json' }]
  let broken = false
  const send = sendByFetch(async (input, { method, body } = {}) => {
    if (broken) return Response.json({}, { status: 500 })
    if (method === 'GET') return Response.json({ marketplaces })
    const { path } = JSON.parse(String(body ?? '{}'))
    // A DELETE is noted with the name from its address, the fifth piece of
    // '/v1/apps/marketplaces/ridavuz' split at the slashes. A POST has no such piece and is noted
    // with the path from its body.
    asked.push([method, new URL(String(input)).pathname.split('/')[4] ?? path].join(' '))
    marketplaces = path ? [{ name: 'ridavuz', source_path: path }] : []
    return Response.json({})
  })
  const logged: unknown[] = []
  const build = { packaged: false, resources: null }
  const { handlers } = createMarketplaces({
    ...{ ...world, environment, send, build },
    logError: (...all) => void logged.push(all),
  })
  const ensure = () => handlers['vl:ensure-marketplace'](window)
  const place = (name: string) => {
    mkdirSync(join(world.root, name))
    writeFileSync(join(world.root, name, 'marketplace.json'), '{}')
    environment.RIDAVUZ_MARKETPLACE_DIR = join(world.root, name)
    return join(world.root, name, 'marketplace.json')
  }

  // No folder is named yet and the build has no resources, so there is nothing to register.
  expect(await ensure()).toBe(false)
  const first = place('first')
  // The second call waits for the first, finds the entry listed, and posts nothing.
  expect(await Promise.all([ensure(), ensure()])).toEqual([true, true])
  const second = place('second')
  await ensure()
  // The same place with another hash counts as changed.
  marketplaces = [{ name: 'ridavuz', source_path: second, sha256: 'another' }]
  await ensure()
  const anew = ['DELETE ridavuz', `POST ${second}`]
  expect(asked).toEqual([`POST ${first}`, ...anew, ...anew])
  expect(logged).toEqual([])
  broken = true
  expect(await ensure()).toBe(false)
  expect(logged).toHaveLength(1)
})
