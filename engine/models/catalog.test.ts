/*
 * Runs the real catalog on a real store in a temporary folder, with small model servers or
 * addresses that only need a name. Each engine is a catalog with its own memory, while store and
 * key folder are shared, so the tests can tell what one process knows from what all know. Checks
 * of calls are noted in the background, without a promise to await, so their effects are polled
 * for.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { pause, systemClock } from '#core/clock.ts'
import { readSettingsText } from '#engine/settings/file.ts'
import { openStore } from '#engine/store/store.ts'
import { startModelList } from '#engine/testing/modelList.ts'
import { createCatalog } from './catalog.ts'
import { createKeys } from './keys.ts'

/**
 * mindFor compares a provider's id with this one; the tests need nothing more of the guide.
 */
const guide = { id: 'guide', models: [{ id: 'guide' }] }

/** What several Engines share, without a keyring. */
async function createWorld(settings: string) {
  const folder = mkdtempSync(join(tmpdir(), 'ridavuz-catalog-'))
  // Vitest runs these hooks in reverse order, so the store stops before its folder is removed.
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const store = await openStore({ folder, clock: systemClock })
  onTestFinished(store.stop)
  // Sealing rejects, so a durable key can't be kept, and opening finds nothing: a key can live
  // only in the memory of one engine.
  const box = { seal: () => Promise.reject(new Error('No keyring')), open: async () => null }
  // Each call makes new keys and a new catalog over the same store and folder, as another process
  // would.
  const engine = () =>
    createCatalog({
      ...{ clock: systemClock, store, guide, log: () => {} },
      keys: createKeys({ folder: join(folder, 'keys'), box }),
      file: { read: () => readSettingsText(settings) },
      choice: join(folder, 'thinks'),
    })
  return { folder, engine }
}

it('without a keyring keeps a key in memory alone, until its provider refuses it', async () => {
  const list = await startModelList({ key: 'a-key-for-now' })
  onTestFinished(list.end)
  const { folder, engine } = await createWorld(`[providers.mine]\naddress = "${list.address}"\nneeds_key = true`)
  const [one, two] = [engine(), engine()]
  const mine = one.connection('mine')!
  // The durable attempt has to fail loudly and not fall back to memory by itself; the next line
  // asks for that.
  await expect(one.keepKey(mine, 'a-key-for-now', 'durable')).rejects.toThrow()
  await one.keepKey(mine, 'a-key-for-now', 'session')

  const route = await one.routeTo({ provider: 'mine', model: 'small' })
  // If there is no way, the refusal itself is compared, so a failure shows its words.
  expect('refusal' in route ? route : await route.key()).toBe('a-key-for-now')
  expect(await two.routeTo({ provider: 'mine', model: 'small' })).toMatchObject({
    // Pages offer to put in a key when they read this.
    refusal: expect.stringMatching(/^Authentication failed/),
  })

  // This object is not the route from above, so no key is on record as shown for it, and the
  // failure counts against whichever key is there now. The message contains the key, to see that
  // it is noted as “…”.
  one.noteCheck({ provider: 'mine', routeId: 'mine' }, { category: 'authentication', message: 'No: a-key-for-now' })
  await expect.poll(() => one.connection('mine')).toMatchObject({ connected: false, trouble: { message: 'No: …' } })
  // Looks through the raw bytes of every file, the database included: neither the failed durable
  // attempt nor the noted trouble may leave the key on disk.
  for (const name of readdirSync(folder, { recursive: true, withFileTypes: true })) {
    if (name.isFile()) expect(readFileSync(join(name.parentPath, name.name)).includes('a-key-for-now')).toBe(false)
  }
})

it('blames no new key for what the one before it has done', async () => {
  const { engine } = await createWorld('[providers.mine]\naddress = "http://mine.test"\nneeds_key = true')
  const catalog = engine()
  const mine = catalog.connection('mine')!
  await catalog.keepKey(mine, 'old', 'session')
  const route = await catalog.routeTo({ provider: 'mine', model: 'small' })
  if ('refusal' in route) throw new Error(route.refusal)
  const refused = { category: 'authentication', message: 'No.' }
  // Reading the key records "old" as what this route has shown. noteCheck compares that with the
  // key of the moment.
  await route.key()
  await catalog.keepKey(mine, 'new', 'session')
  catalog.noteCheck(route, refused)
  // Nothing should happen here, so there is nothing to poll for; the pause gives a wrong note time
  // to appear.
  await pause(systemClock, 50)
  // This reads the key anew, and now "new" is on record for the same route. That is why the same
  // refusal counts two lines further down.
  expect(await route.key()).toBe('new')
  expect(catalog.connection('mine')).toMatchObject({ connected: true, trouble: null })
  catalog.noteCheck(route, refused)
  await expect.poll(() => catalog.connection('mine')?.connected).toBe(false)
})

it('knows how much a model takes, also before any page has asked for the models', async () => {
  const list = await startModelList({ takes: 8192 })
  onTestFinished(list.end)
  const { engine } = await createWorld(`[providers.mine]\naddress = "${list.address}"`)
  // Two engines at once share no request under way, so each asks the server itself.
  const routes = await Promise.all([1, 2].map(() => engine().routeTo({ provider: 'mine', model: 'small' })))
  expect(routes).toMatchObject([1, 2].map(() => ({ facts: { contextTokens: 8192 } })))
  await engine().routeTo({ provider: 'mine', model: 'new' })
  // Two requests, not three: the engine made for the second question finds the list in the store,
  // even though "new" isn't on it.
  expect(list.heard).toHaveLength(2)
})

it('lists the models of a server that takes longer than a quick look', async () => {
  const list = await startModelList({ silent: 1 })
  onTestFinished(list.end)
  const { engine } = await createWorld(`[providers.mine]\naddress = "${list.address}"`)
  const catalog = engine()
  // The first look returns without waiting, while its impatient request goes on in the background.
  await catalog.lookAround()
  // Makes sure that this request has reached the server before the models are wanted. models then
  // has to ask again, with more patience, once the quick look has ended with nobody there.
  await expect.poll(() => list.heard).toHaveLength(1)
  const models = await catalog.models(catalog.connection('mine')!)
  expect(models.map(({ id }) => id)).toEqual(['small', 'large'])
})

it('finds the way for what a conversation wants, and else for what the person has chosen', async () => {
  const { engine } = await createWorld(
    '[providers.a]\naddress = "http://a.test"\n[providers.b]\naddress = "http://b.test"',
  )
  const catalog = engine()
  // Gives who thinks and the way there, or null in place of the way when it is refused.
  const way = async (wanted: object) => {
    const route = await catalog.routeTo(wanted)
    return [await catalog.mindFor(wanted), 'refusal' in route ? null : `${route.provider} ${route.model}`]
  }
  expect(await way({})).toEqual(['none', null])
  catalog.choose({ provider: 'a', model: 'large' })
  expect(await way({})).toEqual(['model', 'a large'])
  expect(await way({ model: 'small' })).toEqual(['model', 'a small'])
  // The wanted provider is also the chosen one, so its chosen model fills the gap.
  expect(await way({ provider: 'a' })).toEqual(['model', 'a large'])
  // The model of one provider is none of another's.
  expect(await way({ provider: 'b' })).toEqual(['model', null])
  expect(await way({ provider: 'b', routeId: 'b', model: 'x' })).toEqual(['model', 'b x'])
  // mindFor only looks at names and still says "model"; routeTo looks the provider up, doesn't
  // find it, and refuses.
  expect(await way({ provider: 'gone', model: 'x' })).toEqual(['model', null])
  expect((await way({ provider: 'guide' }))[0]).toBe('guide')
})
