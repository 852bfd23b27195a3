import { randomUUID } from 'node:crypto'
import { chmodSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { build } from 'esbuild'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { pause } from '#core/clock.ts'
import type { HostState } from '#core/records/hostState.ts'
import { createFakeShell } from '#desktop/fake/fakeShell.ts'
import { usualPlatform } from '#engine/account/platform.ts'
import { createPageBridge, type PageBridgeServices } from '#main/bridge/bridge.ts'
import { createEngineRegistry, type EngineRegistry } from '#main/engine/engine.ts'
import { createRealWorld } from '#main/engine/testing/world.ts'
import { createHostTexts } from '#main/texts/texts.ts'
import { createHostStates, type HostStates } from '#main/state/state.ts'
import type { WindowContext, WindowContexts } from '#main/windows/context.ts'
import { startPlatform } from '#platform/platform.ts'
import { answerSignIn } from '#platform/testing/person.ts'
import { createAccount } from './account.ts'
import { platformApiOrigin } from './platform.ts'

/** The Engine itself, as it is shipped. Inside the project it finds the packages that stay outside its bundle. */
const place = join(process.cwd(), `.build/tests/account-${process.pid}`)
const program = join(place, 'ridavuz')
afterAll(() => rmSync(place, { recursive: true, force: true }))
beforeAll(async () => {
  await build({
    entryPoints: ['engine/start/engine.ts'],
    outfile: `${program}.mjs`,
    ...{ bundle: true, platform: 'node', format: 'esm', packages: 'external', target: 'node20', logLevel: 'warning' },
  })
  writeFileSync(program, `#!/usr/bin/env node\nimport(${JSON.stringify(`${program}.mjs`)})\n`)
  chmodSync(program, 0o755)
})

/** A host with real Engines, whose windows do what a test says. */
async function createWorld() {
  const platform = await startPlatform()
  const real = createRealWorld(program)
  const { needs, folder, home, userData, told } = real
  const settings = join(home, 'config.toml')
  writeFileSync(settings, `platform_url = "${platform.url}"\n`)
  needs.environment = {
    ...needs.environment,
    RIDAVUZ_CONFIG_PATH: settings,
    RIDAVUZ_SECRET_BACKEND: 'file',
    RIDAVUZ_PLATFORM_URL: platform.url,
  }
  const shell = createFakeShell({ dataFolder: userData })
  const windowContexts: WindowContexts = new Map()
  const { clock, fetch, send, random, environment, services } = needs
  const texts = createHostTexts({ userData, localeFolder: home, languages: () => ['en'] })
  const broadcastHostState = () => state.broadcastHostState()
  const account = createAccount({
    ...{ shell, clock, fetch, send, random, environment, texts, services, broadcastHostState },
    secrets: real.secrets,
    build: { packaged: false },
    replay: false,
  })
  const engines: EngineRegistry<WindowContext> = createEngineRegistry<WindowContext>({
    ...needs,
    windows: () => windowContexts.values(),
    isQuitting: () => over,
    switchWindowFolder,
    broadcastHostState,
    setAccountRefreshScope: account.setAccountRefreshScope,
    runsByItself: () => false,
    releaseChromeTarget: async () => {},
  })
  const state: HostStates = createHostStates({
    ...{ shell, clock, userData, environment, windowContexts, engines, account },
    uuid: randomUUID,
    folders: { scratchFolder: () => null, canonicalHomeDir: () => null },
    services: {
      updateStateForPages: () => null,
      lastRunUnexpected: () => false,
      unreadableSessionCount: () => 0,
      hasCompanion: () => false,
      retireInactiveGrants: () => {},
    },
  })
  const { forwardRequest } = createPageBridge({
    ...{ shell, clock, fetch, windowContexts, texts, engines, account, state },
    uuid: randomUUID,
    isAppUrl: () => true,
    // No other service has a part in what is asked here.
    services: { ...services, updateStateForPages: () => null } as Partial<PageBridgeServices> as PageBridgeServices,
  })
  let over = false
  onTestFinished(async () => {
    over = true
    await Promise.all(engines.allEngines().map((engine) => engine.stop()))
    await platform.stop()
  })

  function switchWindowFolder(context: WindowContext, to: string | null) {
    context.unwatch()
    context.folder = to
    const old = context.engine
    context.engine = engines.folderEngine(to)
    if (old !== context.engine) engines.scheduleIdleStop(old)
    engines.updateHealthPauses()
    context.unwatch = context.engine?.onChange(() => state.sendHostState(context)) ?? (() => {})
    context.engine?.start()
    state.sendHostState(context)
  }

  async function openWindow(on: string | null) {
    if (on !== null) mkdirSync(on, { recursive: true })
    const window = await shell.openWindow({
      prepare(made) {
        const context = { window: made, slot: '', folder: null, engine: null, unwatch() {} }
        const more = { startCommit: undefined, updated: false, subscriptions: new Map() }
        windowContexts.set(made.page.id, { ...context, ...more })
      },
    })
    const context = windowContexts.get(window.page.id)!
    switchWindowFolder(context, on)
    return {
      context,
      close() {
        windowContexts.delete(window.page.id)
        context.unwatch()
        window.close()
        engines.scheduleIdleStop(context.engine)
        engines.updateHealthPauses()
      },
      switchTo(next: string) {
        mkdirSync(next, { recursive: true })
        switchWindowFolder(context, next)
      },
      /** The account in every state that its page was sent. */
      accounts: () =>
        shell
          .pageOf(window)
          .pushed('vl:state-changed')
          .map(([sent]) => (sent as HostState).account),
      /** Waits until its page knows this. */
      hears: (wanted: object) => vi.waitFor(() => expect(state.hostStateFor(context).account).toMatchObject(wanted)),
    }
  }

  /** Goes on asking the platform who is there, by name and without one. The answer ends that once all is well. */
  function keepAsking({ context }: Awaited<ReturnType<typeof openWindow>>, accountId: string) {
    const me = { target: 'platform', method: 'GET', path: '/api/me' } as const
    const heard: number[] = []
    let ended = false
    const asking = [me, { ...me, accountId }].map(async (envelope) => {
      while (!ended) {
        heard.push((await forwardRequest(context, envelope)).status)
        await pause(clock, 10)
      }
    })
    return async () => {
      await vi.waitFor(() => expect(heard.at(-1)).toBe(200))
      ended = true
      await Promise.all(asking)
      return new Set(heard)
    }
  }

  async function signIn(window: Awaited<ReturnType<typeof openWindow>>, name: string) {
    const before = shell.seen.opened.length
    const result = account.beginSignIn({}, () => engines.ensureAccountEngine(window.context))
    const page = await vi.waitFor(() => (shell.seen.opened[before] as { url: string }).url)
    await fetch((await answerSignIn(page, name)).to!)
    expect(await result).toBe('signed-in')
  }

  return { folder, home, told, account, engines, openWindow, keepAsking, signIn }
}

test('host and Engine mean the same platform', () => {
  expect(usualPlatform).toBe(platformApiOrigin)
})

test('a person stays through restarts, other folders and other windows, until they sign out', async () => {
  const { folder, home, told, account, engines, openWindow, keepAsking, signIn } = await createWorld()
  const first = await openWindow(folder)
  await first.hears({ signedIn: false, person: null })
  await signIn(first, 'Ada')
  const ada = { signedIn: true, person: { id: 'ada', name: 'Ada' } }
  await first.hears(ada)
  const since = first.accounts().length
  const endAsking = keepAsking(first, 'ada')

  const lost = first.context.engine!
  process.kill(lost.pid!, 'SIGKILL')
  await vi.waitFor(() => expect(lost.view.state).toBe('reconnecting'))
  await first.hears(ada)
  first.switchTo(join(home, 'other'))
  await first.hears(ada)
  const second = await openWindow(join(home, 'third'))
  await second.hears(ada)
  // The Engine of this folder runs already, and knows the same person.
  first.switchTo(join(home, 'third'))
  await first.hears(ada)
  // 401 would make pages end what belongs to the person.
  expect(await endAsking()).toEqual(new Set([503, 200]))
  const all = [...first.accounts().slice(since), ...second.accounts()]
  expect(all.length).toBeGreaterThan(5)
  expect(new Set(all.map(({ person }) => person?.id))).toEqual(new Set(['ada']))

  const changes: boolean[] = []
  account.onAccountChange((_, wide) => changes.push(wide))
  await signIn(second, 'Ben')
  await first.hears({ signedIn: true, person: { id: 'ben' } })
  await account.signOutAccount(engines.accountEngineFor(first.context))
  for (const window of [first, second]) await window.hears({ signedIn: false, person: null })
  expect(changes).toEqual([true, true])
  expect(JSON.stringify([told, first.accounts()])).not.toMatch(/ridavuz_(key|refresh)/)
}, 60_000)

test('a window without a folder has the account too: through another window, then by an Engine of its own', async () => {
  const { folder, account, engines, openWindow, keepAsking, signIn } = await createWorld()
  const first = await openWindow(folder)
  await signIn(first, 'Ada')
  const second = await openWindow(null)
  const ada = { signedIn: true, person: { id: 'ada' } }
  await second.hears(ada)
  expect(await keepAsking(second, 'ada')()).toEqual(new Set([200]))
  expect(engines.allEngines()).toEqual([first.context.engine])

  first.close()
  await first.context.engine!.stop()
  expect(await keepAsking(second, 'ada')()).toEqual(new Set([503, 200]))
  await second.hears(ada)
  await engines.restartAllEngines()
  expect(await keepAsking(second, 'ada')()).toEqual(new Set([503, 200]))
  await second.hears(ada)
  await account.signOutAccount(engines.accountEngineFor(second.context))
  await second.hears({ signedIn: false, person: null })
  expect(second.accounts().some(({ message }) => message)).toBe(false)
  // Nobody is signed in: no Engine is kept for that.
  await engines.restartAllEngines()
  await second.hears({ signedIn: false, person: null })
  expect(engines.allEngines()).toEqual([])
}, 60_000)
