/*
 * Runs the Computer Use service against a bridge and an Engine transport made here, and checks
 * what it asks of them and which state it reports. Bridge calls and Engine requests land in one
 * `asked` list, so a test can check their order across both. Tests change the world while it runs,
 * through `fails`, `set`, `plugin` and `answers`. The later tests call the readiness check, the
 * program search, the socket path and the clean-up of an older helper directly, without the
 * service.
 */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import type { ComputerUseState } from '#core/records/computerUse.ts'
import { createSignal } from '#core/signal.ts'
import type { Letter } from '#main/engine/letter.ts'
import type { EngineSupervisor } from '#main/engine/supervisor.ts'
import type { EngineView } from '#main/engine/view.ts'
import { temporaryFolder } from '#main/files/testing.ts'
import type { BridgeNeeds, ComputerUseBridgeStatus } from './bridge.ts'
import { createComputerUse } from './computerUse.ts'
import { cleanLegacyComputerUse } from './legacy.ts'
import { checkComputerUseReadiness, findExecutableOnPath } from './readiness.ts'
import { computerUseSocketPath } from './runtime.ts'

const put = (path: string, text = '') => {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, text)
}

const ready: ComputerUseBridgeStatus = {
  ...{ running: true, mode: 'ready', cleanupPending: false, sessions: [], pendingConsent: null },
}

/**
 * `fails` is read at the end of each bridge call, so a test pushes a method's name to make it
 * throw. It must be emptied in place, by its length, for a new array would not be seen here.
 */
function createWorld(more: { environment?: Record<string, string>; fails?: string[] } = {}) {
  const home = temporaryFolder()
  const runtime = join(home, 'runtime')
  // Empty files do, because `loadBridge` below ignores the path it is given and imports nothing.
  for (const name of ['src/bridge-server.mjs', 'mcp/server.mjs', 'plugin.json']) put(join(runtime, name))
  const asked: string[] = []
  const errors: string[] = []
  const fails = more.fails ?? []
  let given: BridgeNeeds | null = null
  /** All bridges have the same socket. */
  let isAtWork = false
  const act = (name: string) => async () => {
    asked.push(name)
    // The flag stays up across a `setImmediate`, so a second call begun before the first has ended
    // throws here. For start and stop the service catches that and logs it: an overlap shows as
    // one more entry in `errors`, not as a failure at this line.
    expect(isAtWork).toBe(false)
    isAtWork = true
    await new Promise(setImmediate)
    isAtWork = false
    // Thrown after the flag is down, so a failed call doesn't make the next one look like an
    // overlap.
    if (fails.includes(name)) throw new Error(`${name} has failed`)
    return { ...ready, ...(name === 'pause' && { mode: 'paused' as const }) }
  }
  // What `status()` gives, apart from what the calls resolve to. The service prefers the live
  // `status()` while it has a bridge, so the 'paused' that `pause` resolves to doesn't show in its
  // state; a mode set through `set` does.
  let status = ready
  // `content_hash` here is what the Engine holds, the one in the install's answer is what has just
  // been installed. Both start as 'shipped', which means unchanged files. The answer hands out
  // this very object, so `Object.assign` on it changes the next look.
  const plugin = { content_hash: 'shipped', enabled: false, trust_status: 'not-reviewed', review: { token: 'seen' } }
  const answers: Record<string, () => object | null> = {
    'GET /v1/apps/plugins/computer-use': () => plugin,
    'POST /v1/apps/plugins/install': () => ({ content_hash: 'shipped' }),
  }
  const service = createComputerUse({
    ...{ system: 'linux', home, userData: join(home, 'data'), clock: createTestClock() },
    environment: { DISPLAY: ':1', RIDAVUZ_CU_RUNTIME_DIR: runtime, ...more.environment },
    build: { packaged: false, resources: null },
    shell: { outside: { openUrl: async () => true } },
    texts: { hostTranslate: (key) => key },
    secrets: { registerSecret() {} },
    processes: { readProcessCommandLine: async () => null, stopProcess: async () => {} },
    logError: (context, error) => errors.push(`${context}: ${String(error)}`),
    send({ url, method, body }: Letter) {
      const line = `${method} ${url.pathname}`
      // An empty body is left out, so that a request such as enable is just its method and path.
      asked.push(body && body !== '{}' ? `${line} ${body}` : line)
      // A route without an entry succeeds with `{}`; an entry that gives null becomes a 404.
      const answer = answers[line] ? answers[line]() : {}
      return { answer: Promise.resolve({ status: answer ? 200 : 404, text: JSON.stringify(answer) }), giveUp() {} }
    },
    loadBridge: async () => ({
      createBridgeServer(needs: BridgeNeeds) {
        given = needs
        return {
          socketPath: needs.socketPath,
          ...{ start: act('start'), stop: act('stop'), pause: act('pause'), resume: act('resume') },
          ...{ stopControl: act('stopControl'), revokeAll: act('revokeAll') },
          status: () => status,
          respondConsent: () => ({ state: status }),
        }
      },
    }),
  })
  const heard: ComputerUseState[] = []
  service.onComputerUseChange((state) => heard.push(state))
  return {
    ...{ service, asked, errors, fails, heard, plugin, answers, home, runtime },
    // Null until the service has created a bridge, so call it after the first enabling.
    bridge: () => given!,
    // Starts from `ready` each time, so changes don't add up. It returns the new status, which can
    // go straight into `onStateChange`.
    set: (next: Partial<ComputerUseBridgeStatus>) => (status = { ...ready, ...next }),
  }
}

const pluginPath = '/v1/apps/plugins/computer-use'

test('the choice is kept, the bridge follows it, and what it says reaches everybody', async () => {
  const { service, asked, errors, fails, heard, bridge, set } = createWorld()
  await service.initComputerUse()
  expect(service.readComputerUseState()).toMatchObject({ available: true, enabled: false, mode: 'off', sessions: [] })
  expect(await service.controlComputerUse('pause')).toMatchObject({ mode: 'off' })
  // While the choice is off, neither the beginning nor a pause creates a bridge.
  expect(asked).toEqual([])

  fails.push('start')
  const failed = await service.setComputerUseEnabled(true)
  // The choice is written before the start is tried, so it stays on though nothing runs. The
  // failed bridge is dropped, and the next enabling makes a new one.
  expect(failed).toMatchObject({ enabled: true, mode: 'stopped', error: 'start has failed' })
  fails.length = 0
  expect(await service.setComputerUseEnabled(true)).toMatchObject({ running: true, mode: 'ready', error: null })
  const key = service.computerUseEngineEnv().RIDAVUZ_CU_BRIDGE_TOKEN!
  expect([key, 'theirs'].map(bridge().mayEnter)).toEqual([true, false])
  service.acceptComputerUseKey('theirs')
  // No new bridge is needed: `mayEnter` looks into the live set of keys.
  expect(bridge().mayEnter('theirs')).toBe(true)

  bridge().onStateChange(set({ mode: 'paused' }))
  expect(heard.at(-1)).toMatchObject({ mode: 'paused' })
  fails.push('pause')
  expect(await service.controlComputerUse('pause')).toMatchObject({ error: 'pause has failed' })
  // Each control clears the last error before it runs, so a resume that works wipes out what the
  // pause has left.
  expect(await service.controlComputerUse('resume')).toMatchObject({ error: null })
  expect(errors.map((error) => error.split(':')[0])).toEqual([
    'Computer Use bridge start',
    'Computer Use control (pause)',
  ])
  asked.length = 0
  expect(await service.setComputerUseEnabled(false)).toMatchObject({ enabled: false, mode: 'off', sessions: [] })
  expect(asked).toEqual(['stop'])

  // On, off, and on again before the first has ended.
  await service.setComputerUseEnabled(true)
  // Both calls run as far as their queueing before any queued step does, so the second choice is
  // written by the time the first step reads it. The count of errors stays at the 2 from before,
  // which shows that the steps didn't overlap.
  const [, last] = await Promise.all([service.setComputerUseEnabled(false), service.setComputerUseEnabled(true)])
  expect(last).toMatchObject({ running: true, error: null })
  expect(errors).toHaveLength(2)
})

test('each Engine has the very plugin that came with the application, and changed files wait for the person', async () => {
  const { service, asked, plugin, answers, runtime } = createWorld()
  const changed = createSignal<[EngineView]>()
  const view = { state: 'starting' } as EngineView
  const engine = {
    ...{ mode: { kind: 'launch', workspace: '/' }, launched: true, view, onChange: changed.on },
    connection: () => ({ endpoint: new URL('http://127.0.0.1:1/'), token: 't' }),
  } as unknown as EngineSupervisor
  service.watchEngineForComputerUse(engine)
  const install = `POST /v1/apps/plugins/install ${JSON.stringify({ source: runtime })}`
  // Waits until something was asked, then sets the choice to what it already is, for that call
  // awaits a whole sync. Names of bridge calls hold no space, so the filter leaves just the
  // requests to the Engine.
  const steps = async (work: () => unknown) => {
    asked.length = 0
    await work()
    await expect.poll(() => asked.length).toBeGreaterThan(0)
    await service.setComputerUseEnabled(service.readComputerUseState().enabled)
    return asked.filter((line) => line.includes(' '))
  }
  const becomeReady = () => {
    view.state = 'ready'
    changed.tell(view)
  }
  // One look comes from the Engine becoming ready, the other from the choice set again in `steps`.
  // The plugin isn't enabled, so there is nothing to disable.
  expect(await steps(becomeReady), 'off: nothing but a look').toEqual([`GET ${pluginPath}`, `GET ${pluginPath}`])

  asked.length = 0
  await service.setComputerUseEnabled(true)
  // The bridge starts before the Engine gets the plugin. Trust is given with the token from the
  // review that was just read, and enabling comes after it.
  expect(asked).toEqual([
    ...['start', install, `GET ${pluginPath}`],
    ...[`POST ${pluginPath}/trust {"token":"seen"}`, `POST ${pluginPath}/enable`],
  ])

  // Somebody has changed its files meanwhile.
  asked.length = 0
  // 'another' differs from the 'shipped' that the install answers, so the sync ends after its
  // look, with neither trust nor enable.
  Object.assign(plugin, { content_hash: 'another', trust_status: 'content-changed' })
  await service.setComputerUseEnabled(true)
  expect(asked).toEqual(['start', install, `GET ${pluginPath}`])

  // One of its name is from elsewhere.
  asked.length = 0
  // The first install gets a 404; once the DELETE has come, the same request succeeds. Hence
  // install, delete, install again. The plugin is trusted and enabled by then, so nothing follows
  // the look.
  let isGone = false
  answers['POST /v1/apps/plugins/install'] = () => (isGone ? { content_hash: 'shipped' } : null)
  answers[`DELETE ${pluginPath}`] = () => {
    isGone = true
    return {}
  }
  Object.assign(plugin, { content_hash: 'shipped', trust_status: 'trusted', enabled: true })
  await service.setComputerUseEnabled(true)
  expect(asked).toEqual(['start', install, `DELETE ${pluginPath}`, install, `GET ${pluginPath}`])

  asked.length = 0
  await service.setComputerUseEnabled(false)
  // Turned off, the bridge ends first and the plugin is disabled after it.
  expect(asked).toEqual(['stop', `GET ${pluginPath}`, `POST ${pluginPath}/disable`])
})

test.each<[what: string, system: NodeJS.Platform, environment: Record<string, string>, missing: string[]]>([
  ['X11', 'linux', { DISPLAY: ':0' }, []],
  ['nothing to see', 'linux', {}, ['display', 'input', 'screenshot']],
  ['Wayland, with X11 beside it', 'linux', { DISPLAY: ':0', WAYLAND_DISPLAY: 'w' }, ['display', 'input', 'screenshot']],
  ['macOS', 'darwin', {}, ['runtime', 'helper']],
  ['Windows', 'win32', {}, ['runtime']],
  ['another system', 'freebsd', {}, ['platform']],
])('says what is missing: %s', async (_, system, environment, missing) => {
  // Just the Linux rows have a runtime, so macOS and Windows lack at least that. `isProgram` says
  // yes to everything, so no row fails for want of a tool.
  const runtime = system === 'linux' ? '/runtime' : null
  const found = await checkComputerUseReadiness({
    ...{ system, environment: { PATH: '/bin', ...environment }, runtime, helper: null },
    isProgram: () => true,
  })
  expect(found.checks.filter(({ status }) => status === 'missing').map(({ id }) => id)).toEqual(missing)
  expect(found.available).toBe(missing.length === 0)
})

test('programs are found as each system names them', () => {
  // `there` is the one path that exists; '/own/bin' is an extra folder beside those of the PATH.
  const find = (name: string, system: NodeJS.Platform, environment: Record<string, string>, there: string) =>
    findExecutableOnPath(name, environment, system, ['/own/bin'], (path) => path === there)
  // The variable is spelled `Path` here, and the endings come from PATHEXT: `node` is found as
  // `node.exe` in the second folder, and a name that has its ending already gets no second one.
  const windows = { Path: 'C:\\one;C:\\two', PATHEXT: '.COM;.EXE' }
  expect(find('node', 'win32', windows, 'C:\\two\\node.exe')).toBe('C:\\two\\node.exe')
  expect(find('node.exe', 'win32', windows, 'C:\\two\\node.exe')).toBe('C:\\two\\node.exe')
  // Found though the PATH names just '/bin': on macOS the Homebrew folder is searched too.
  expect(find('pwsh', 'darwin', { PATH: '/bin' }, '/opt/homebrew/bin/pwsh')).toBe('/opt/homebrew/bin/pwsh')
  expect(find('node', 'linux', { PATH: '/bin::' }, '/own/bin/node')).toBe('/own/bin/node')
  // A bare `node`, relative to the working folder, doesn't count as found.
  expect(find('node', 'linux', { PATH: '/bin' }, 'node')).toBeNull()
})

test('a socket that no system takes lies elsewhere', () => {
  const needs = { environment: {}, build: { packaged: true, resources: null }, system: 'linux' } as const
  expect(computerUseSocketPath(needs, '/data')).toBe('/data/computer-use/bridge.sock')
  // Each `ü` takes two bytes in UTF-8. Below this folder the usual path has 66 characters but 106
  // bytes, and bytes are what a system limits in a socket's path.
  expect(computerUseSocketPath(needs, `/${'ü'.repeat(40)}`)).toMatch(/vl-dcu-[\da-f]{12}\.sock$/)
  expect(computerUseSocketPath({ ...needs, system: 'win32' }, 'C:')).toMatch(/^\\\\\.\\pipe\\ridavuz-cu-[\da-f]{12}$/)
})

test('what an older helper has left goes, and no other program with its number', async () => {
  const home = temporaryFolder()
  const [folder, state] = [join(home, '.ridavuz/computer-use'), join(home, '.ridavuz-cu/app.json')]
  const stopped: number[] = []
  const clean = (path: string) =>
    cleanLegacyComputerUse({
      ...{ environment: {}, home, userData: join(home, 'data'), resources: null },
      processes: {
        // Says which program now runs under the recorded number; `path` is what the rounds below
        // vary.
        readProcessCommandLine: async () => ({ exe: path, argv: [path] }),
        stopProcess: async (pid) => void stopped.push(pid!),
      },
      logError: (_, error) => expect.unreachable(String(error)),
    })
  const leave = (record: object) => {
    put(join(folder, 'Ridavuz Computer Use.app/helper'))
    put(state, JSON.stringify(record))
  }
  // This record points outside the helper's folder, so both the folder and the record stay.
  leave({ path: '/elsewhere' })
  await clean('/x')
  expect([existsSync(folder), existsSync(state)], 'another one’s').toEqual([true, true])
  // In both rounds the files go. Number 77 belongs to an editor in the first and to the helper
  // itself in the second, so it is stopped once.
  for (const path of ['/usr/bin/editor', join(folder, 'helper')]) {
    leave({ executable: join(folder, 'helper'), pid: 77 })
    await clean(path)
    expect([existsSync(folder), existsSync(state)]).toEqual([false, false])
  }
  expect(stopped).toEqual([77])
})
