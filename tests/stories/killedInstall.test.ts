/** An Engine that dies while it puts a plugin in its place. */
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, test } from 'vitest'
import type { PluginRecord } from '#core/engine/plugins.ts'
import { runtimeFolder } from '#engine/store/folder.ts'
import { type Engine, startEngine } from '../helpers/engine.ts'
import { placeForTest } from '../helpers/forTest.ts'
import { installPlugin } from '../helpers/plugins.ts'
import { killIfThere, until } from '../helpers/processes.ts'

/**
 * Undefined as long as there is no plugin, which is also what "before" holds in the first round.
 */
const hashNow = async ({ request }: Engine) =>
  (await request<{ plugins: PluginRecord[] }>('GET', '/v1/apps/plugins')).plugins[0]?.content_hash

test('whenever it is killed, there is the plugin of before or the new one, and the next try succeeds', async () => {
  const place = placeForTest()
  const source = join(place.root, 'many')
  mkdirSync(source)
  const making = join(runtimeFolder(place.environment), 'plugins', 'making')
  // The folder may not be there yet before the first installation; that counts as empty.
  const begun = () => {
    try {
      return readdirSync(making)
    } catch {
      return []
    }
  }

  let engine = await startEngine(place, place.folder)
  let before: string | undefined
  // Each round kills a little later after the beginning, so that different stages of the work are
  // hit.
  for (const ms of [0, 40, 100, 250, 600]) {
    writeFileSync(join(source, 'plugin.json'), JSON.stringify({ name: 'many', version: `1.${ms}` }))
    // Many files make the work long enough to be interrupted. The number in them changes with each
    // round, so the new plugin never has the hash of the one before.
    for (let at = 0; at < 500; at++) writeFileSync(join(source, `${at}.txt`), `${ms} `.repeat(1000))
    // Something may still lie here from an earlier kill, so the beginning is seen by growth and
    // not by the folder having content.
    const known = begun().length
    // Caught at once, because the request can fail while the test is still waiting elsewhere, and
    // would then be an unhandled rejection.
    const killed = installPlugin(engine, source).catch(() => null)
    await until('it has begun', () => begun().length > known)
    await pause(ms)
    killIfThere(engine.pid)
    await killed

    engine = await startEngine(place, place.folder)
    const found = await hashNow(engine)
    const { content_hash, outcome } = await installPlugin(engine, source)
    expect([before, content_hash], `killed after ${ms} ms`).toContain(found)
    // If the killed try had already put the new plugin in place, the next one finds nothing to do.
    // Otherwise it replaces the plugin of the round before, or installs the first.
    expect(outcome).toBe(found === content_hash ? 'unchanged' : before ? 'updated' : 'installed')
    before = content_hash
  }
})
