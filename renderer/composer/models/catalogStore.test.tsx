/*
 * Exercises the model catalog first as a bare store and then through its hook. The first group
 * builds a store on mocked load and refresh functions and holds a load open, so that other calls
 * arrive while it runs. The last test mounts two watchers of the shared store on a fake world and
 * switches them on and off, reading what they print.
 */
import { describe, expect, it, vi } from 'vitest'
import { later } from '#renderer/composer/box/testing/composer.tsx'
import { ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import type { CatalogProvider, ModelCatalog } from '#renderer/foundation/models/records.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { createWorld } from '#renderer/foundation/state/testing/world.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { useModelCatalog } from './catalogStore.ts'
import { createCatalogStore } from './createCatalogStore.ts'

/**
 * Only the revision tells one catalog from another here; the cast covers the fields that are left
 * out.
 */
const named = (revision: string) =>
  ({ revision, providers: [], unlisted: [], failed: false }) as unknown as ModelCatalog

describe('the store', () => {
  function setUp() {
    const api = {} as EngineHost
    const load = vi.fn(async () => named('plain'))
    const refresh = vi.fn(async (..._args: unknown[]) => ({ attempted: false, failed: [] as CatalogProvider[] }))
    const catalogs = createCatalogStore({ load, refresh, forgetRefreshes() {} })
    catalogs.bind({ api, scope: 'one' })
    // Makes the next load wait for a promise that the test settles with `give`. It returns only
    // once load has been called, so later steps meet a load that is truly running. It has to come
    // before any other load of the test, since earlier calls would satisfy the wait.
    async function holdLoad() {
      const answer = later<ModelCatalog>()
      load.mockReturnValueOnce(answer.promise)
      const loop = catalogs.reload(api)
      await vi.waitUntil(() => load.mock.calls.length > 0)
      return { ...answer, loop }
    }
    return { ...catalogs, api, load, refresh, holdLoad, shown: () => catalogs.store.getState().shown }
  }

  it('shares a running load, and joins the refreshes that wait into one', async () => {
    const { api, reload, holdLoad, load, refresh, shown } = setUp()
    const { loop, give } = await holdLoad()
    expect(reload(api)).toBe(loop)
    // Both refreshes arrive during the held load. They end as one refresh whose last argument is
    // true, because one of the two asked for that, followed by a second load whose "plain"
    // replaces "overtaken".
    void reload(api, true, true)
    void reload(api, true)
    give(named('overtaken'))
    await loop
    expect([load.mock.calls.length, refresh.mock.calls]).toEqual([2, [[api, [], true]]])
    expect(shown()).toMatchObject({ catalog: { revision: 'plain' }, loading: false })
  })

  it('never shows what another Engine has answered, and loads for the new one', async () => {
    const { api, reload, holdLoad, bind, store } = setUp()
    const { give } = await holdLoad()
    // Collects every revision that passes through the store, so "old" would be caught even if it
    // were shown for a moment. The undefined comes from the catalog being emptied for the new
    // scope.
    const seen = new Set<string | undefined>()
    store.subscribe(({ shown }) => seen.add(shown.catalog?.revision))
    bind({ api, scope: 'two' })
    const loop = reload(api)
    give(named('old'))
    await loop
    expect([...seen]).toEqual([undefined, 'plain'])
  })

  it('stays failed through plain loads, until a refresh works', async () => {
    const { api, reload, refresh, load, shown } = setUp()
    refresh.mockResolvedValueOnce({ attempted: true, failed: [{} as CatalogProvider] })
    // The first refresh reports a failed provider. Neither the plain load nor the last refresh,
    // which falls back to the mock's `attempted: false`, may clear that.
    for (const refreshes of [true, false, true]) await reload(api, refreshes)
    expect(shown().failed).toBe(true)
    refresh.mockResolvedValueOnce({ attempted: true, failed: [] })
    await reload(api, true)
    expect(shown().failed).toBe(false)
    // A load that itself fails leaves no catalog at all, unlike a failed refresh.
    load.mockRejectedValueOnce(new Error('provider_catalog_unavailable'))
    await reload(api)
    expect(shown()).toEqual({ catalog: null, loading: false, failed: true })
  })
})

function Watcher({ enabled }: { enabled: boolean }) {
  const { catalog } = useModelCatalog(useHost().api, enabled)
  return <p>{catalog?.activeProvider ?? 'none'}</p>
}

it('keeps the catalog while a closed menu comes and goes, and not beyond its last watcher', async () => {
  const world = createWorld()
  // Changed later, so that a catalog fetched anew can be told from one that was kept.
  let current = 'a'
  world.answer = (line) => (line === 'GET /v1/providers' ? ok({ current, providers: [] }) : undefined)
  const both = (chip: boolean, menu: boolean) => (
    <>
      <Watcher enabled={chip} />
      <Watcher enabled={menu} />
    </>
  )
  const { element, show } = showInWindow(both(true, true), { world })
  const shown = () => [...element.querySelectorAll('p')].map(({ textContent }) => textContent)
  await expect.poll(shown).toEqual(['a a', 'a a'])
  show(both(true, false))
  await world.settle()
  expect(shown()).toEqual(['a a', 'none'])
  // With both watchers off the catalog is dropped once things settle. Had it been kept, the next
  // show would print "a a" at once instead of "none" followed by "b b".
  show(both(false, false))
  await world.settle()
  current = 'b'
  show(both(true, false))
  expect(shown()).toEqual(['none', 'none'])
  await expect.poll(shown).toEqual(['b b', 'none'])
})
