import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, test } from 'vitest'
import { checkValues } from '#core/channels/check.ts'
import type { ShortcutBindings } from '#core/records/preferences.ts'
import type { RequestEnvelope } from '#core/records/requests.ts'
import type { EngineSupervisor } from '#main/engine/engine.ts'
import { temporaryFolder } from '#main/files/testing.ts'
import type { Environment } from '#main/run/run.ts'
import { createRedaction } from '#main/secrets/redaction.ts'
import { createTestWindows } from '#main/windows/testing/windows.ts'
import { createPrefs } from './prefs.ts'
import { telemetryForcedOff } from './usageReporting.ts'

interface Given {
  system?: NodeJS.Platform
  environment?: Environment
  /** What the files of the user-data folder say. */
  files?: Record<string, string>
}

function createWorld({ system = 'linux', environment = {}, files = {} }: Given = {}) {
  const world = createTestWindows()
  const { shell, clock, userData, windowContexts, engines } = world
  mkdirSync(userData, { recursive: true })
  for (const [name, text] of Object.entries(files)) writeFileSync(join(userData, name), text)
  const log: unknown[] = []
  const platform = {
    person: 'ada' as string | null,
    /** Whether an Engine, or none, can say who is signed in. */
    knows: (_: EngineSupervisor | null) => true,
    answer: async (_: RequestEnvelope) => ({ status: 200, body: null as unknown }),
  }
  const secrets = createRedaction({ homeFolders: [] })
  const prefs = createPrefs({
    shell,
    clock,
    userData,
    system,
    environment,
    windowContexts,
    secrets,
    engines: () => ({
      accountEngineFor: engines.accountEngineFor,
      async restartEnginesToApply() {
        log.push(['restart', prefs.telemetryEnv()])
        return 'now'
      },
    }),
    account: { accountIdOf: () => platform.person, confirmAccount: async (engine) => platform.knows(engine) },
    forwardRequest(_, envelope) {
      log.push(envelope.body)
      return platform.answer(envelope)
    },
  })
  return { ...world, prefs, log, platform, secrets, read: (name: string) => readFileSync(join(userData, name), 'utf8') }
}

describe('the folders that the person has opened', () => {
  test('come back, the last one first, and only while they are there', async () => {
    const { prefs, root, folder, userData, clock, read } = createWorld()
    const { history } = prefs
    expect([history.recentFolders(), history.pickedFolders(), history.scratchPreferred()]).toEqual([[], [], false])
    const all = Array.from({ length: 21 }, (_, at) => folder(`f${at}`))
    for (const path of all) history.recordRecentFolder(path)
    expect([history.recentFolders(), history.pickedFolders()]).toEqual([all.slice(1).reverse(), []])
    expect([all[0]!, all[20]!, root].map(history.wasOpened)).toEqual([true, true, false])

    await clock.advance(1000)
    history.recordRecentFolder(all[5]!)
    rmSync(all[6]!, { recursive: true })
    expect(history.recentFolders().slice(0, 2)).toEqual([all[5], all[20]])
    const { folders } = JSON.parse(read('folders.json'))
    expect(folders).toHaveLength(20)
    expect(folders[0]).toEqual({ path: all[5], openedAt: clock.now() })
    expect(history.recentFolders()).toHaveLength(19)
    mkdirSync(all[6]!)
    expect(history.recentFolders()).toContain(all[6])

    symlinkSync(all[0]!, join(root, 'link'))
    expect(history.canonicalFolder(join(root, 'link'))).toBe(all[0])
    expect(history.canonicalFolder(join(userData, 'folders.json'))).toBe(null)
  })

  test('are kept for this person alone, as are the ones they named and whether they want none', () => {
    const { prefs, folder, userData } = createWorld()
    const { history } = prefs
    const [one, two] = [folder('one'), folder('two')]
    for (const path of [one, two, one]) history.recordPickedFolder(path)
    history.recordRecentFolder(one)
    history.setScratchPreferred(true)
    expect([history.pickedFolders(), history.scratchPreferred()]).toEqual([[one, two], true])
    const modes = readdirSync(userData).map((name) => [name, statSync(join(userData, name)).mode & 0o777])
    expect(modes).toEqual([
      ['folders.json', 0o600],
      ['picked-folders.json', 0o600],
      ['scratch-preferred.json', 0o600],
    ])
  })

  test.each([
    ['too many', JSON.stringify({ folders: Array(51).fill({ path: '/', openedAt: 1 }) })],
    ['an entry without a time', '{"folders":[{"path":"/"}]}'],
    ['half a text', '{"folders":['],
  ])('a list with %s counts as none, and the next folder begins a new one', (_, text) => {
    const { prefs, folder } = createWorld({ files: { 'folders.json': text } })
    expect(prefs.history.recentFolders()).toEqual([])
    prefs.history.recordRecentFolder(folder('one'))
    expect(prefs.history.recentFolders()).toEqual([folder('one')])
  })
})

describe('reporting how the Engines are used', () => {
  test.each<[Environment, string | null]>([
    [{ DO_NOT_TRACK: '1' }, 'DO_NOT_TRACK'],
    [{ DO_NOT_TRACK: ' false ' }, null],
    [{ DO_NOT_TRACK: '' }, null],
    [{ RIDAVUZ_TELEMETRY: 'OFF' }, 'RIDAVUZ_TELEMETRY'],
    [{ RIDAVUZ_TELEMETRY: '1', BRELLUM_TELEMETRY: 'no' }, 'BRELLUM_TELEMETRY'],
    [{ RIDAVUZ_TELEMETRY: '1' }, null],
  ])('the environment %j forbids it by %s', (environment, name) => {
    expect(telemetryForcedOff(environment)).toBe(name)
  })

  test.each([
    ['nothing', {}, true],
    ['a no', { 'usage-reporting.json': '{"on":false,"since":1}' }, false],
    ['something unreadable, which may have been a no', { 'usage-reporting.json': '{"on":' }, false],
  ])('with %s in the file', (_, files: Record<string, string>, on) => {
    const { prefs } = createWorld({ files })
    expect(prefs.usageReportingState()).toEqual({ on, applied: 'none', forcedOffByEnv: null })
    expect(prefs.telemetryEnv()).toEqual(on ? { RIDAVUZ_TELEMETRY_SURFACE: 'desktop' } : { RIDAVUZ_TELEMETRY: '0' })
  })

  test('the platform hears of a change before the Engines restart, which take the account with them', async () => {
    const { prefs, log, platform, open, read } = createWorld()
    const window = await open(null)
    const set = (on: boolean) => prefs.handlers['vl:usage-reporting-set'](window, on)
    expect(await set(false)).toEqual({ on: false, applied: 'now', forcedOffByEnv: null, account: 'synced' })
    expect(log).toEqual([{ productTelemetryEnabled: false }, ['restart', { RIDAVUZ_TELEMETRY: '0' }]])
    expect(read('usage-reporting.json')).toBe('{"on":false}\n')

    platform.answer = async () => ({ status: 503, body: null })
    expect(await set(false)).toMatchObject({ applied: 'none', account: 'failed' })
    platform.person = null
    expect(await set(false)).toMatchObject({ applied: 'none', account: 'signed_out' })
  })

  test('a platform that hangs holds the Engines up for a moment only, and the last choice comes last', async () => {
    const { prefs, log, platform, open, clock } = createWorld()
    const window = await open(null)
    let answer = () => {}
    platform.answer = () => new Promise((done) => (answer = () => done({ status: 200, body: null })))
    const [off, on] = [false, true].map((on) => prefs.handlers['vl:usage-reporting-set'](window, on))
    await clock.advance(5_000)
    expect(log).toEqual([{ productTelemetryEnabled: false }, ['restart', { RIDAVUZ_TELEMETRY: '0' }]])
    answer()
    expect(await off).toMatchObject({ on: false, account: 'synced' })
    await clock.advance(0)
    answer()
    expect(await on).toMatchObject({ on: true, account: 'synced' })
    expect(prefs.usageReportingOn()).toBe(true)
  })

  test('the platform hears of a change as soon as the Engines have started again, or the person that it did not', async () => {
    const { prefs, log, platform, open, clock, engines, folder } = createWorld()
    platform.knows = (engine) => engine !== null
    const window = await open(folder('one'))
    const set = (on: boolean) => prefs.handlers['vl:usage-reporting-set'](window, on)
    const off = set(false)
    await clock.advance(7_000)
    expect(log).toEqual([])
    engines.of(window.folder!).becomes({ state: 'ready', source: 'launched' })
    await clock.advance(100)
    expect(await off).toMatchObject({ applied: 'now', account: 'synced' })
    expect(log).toEqual([{ productTelemetryEnabled: false }, ['restart', { RIDAVUZ_TELEMETRY: '0' }]])

    engines.of(window.folder!).becomes({ state: 'starting', source: null })
    const on = set(true)
    await clock.advance(15_000)
    expect(await on).toMatchObject({ on: true, applied: 'now', account: 'failed' })
  })

  test('nothing changes while the environment forbids it', async () => {
    const { prefs, log, open, userData } = createWorld({ environment: { DO_NOT_TRACK: '1' } })
    const state = await prefs.handlers['vl:usage-reporting-set'](await open(null), true)
    expect(state).toEqual({ on: false, applied: 'none', forcedOffByEnv: 'DO_NOT_TRACK' })
    expect([log, readdirSync(userData)]).toEqual([[], expect.not.arrayContaining(['usage-reporting.json'])])
  })
})

describe('the person’s own keys', () => {
  const invalid = (binding: string) => `Invalid or reserved shortcut binding: ${binding}`

  test.each<[given: string[], linux: string[] | string, mac: string[] | string]>([
    [['cmd + shift + k'], ['Shift+Mod+K'], ['Shift+Mod+K']],
    [['Ctrl++'], invalid('Ctrl++'), ['Ctrl+Plus']],
    [
      ['alt + shift + return', 'F5'],
      ['Alt+Shift+Enter', 'F5'],
      ['Alt+Shift+Enter', 'F5'],
    ],
    [['Ctrl+C'], invalid('Ctrl+C'), ['Ctrl+C']],
    [['Shift+A'], invalid('Shift+A'), invalid('Shift+A')],
    [['Mod+W'], ['Mod+W'], invalid('Mod+W')],
    [['Mod+/'], ['Mod+/'], ['Mod+/']],
    [['Meta+K', 'mod+k'], ['Super+K', 'Mod+K'], 'Duplicate shortcut binding: Mod+K'],
    [['Ctrl+K', 'Mod+K'], 'Duplicate shortcut binding: Mod+K', ['Ctrl+K', 'Mod+K']],
    [['F1', 'F2', 'F3', 'F4', 'F5'], 'Too many bindings for app.new', 'Too many bindings for app.new'],
  ])('%j are kept as %j, on macOS as %j', (given, linux, mac) => {
    for (const [system, expected] of [['linux', linux] as const, ['darwin', mac] as const]) {
      const { prefs } = createWorld({ system })
      const set = () => prefs.setShortcutBindings({ 'app.new': given })['app.new']
      if (typeof expected === 'string') expect(set).toThrow(expected)
      else expect(set()).toEqual(expected)
    }
  })

  test('too many of them, as a page sends them, are refused by name', () => {
    const { prefs } = createWorld()
    const sent = checkValues('vl:shortcuts-set', [{ 'app.new': ['F1', 'F2', 'F3', 'F4', 'F5'] }])
    expect(() => prefs.handlers['vl:shortcuts-set'](null!, ...sent)).toThrow('Too many bindings for app.new')
  })

  test('reach every window and the menu, and a refusal changes nothing', async () => {
    const { prefs, shell, open, read } = createWorld()
    const pages = [await open(null), await open(null)].map(({ window }) => shell.pageOf(window))
    let rebuilt = 0
    prefs.initShortcuts(() => rebuilt++)
    const bindings: ShortcutBindings = { 'app.palette': ['Alt+P'], 'app.new': [] }
    expect(prefs.setShortcutBindings(bindings)).toEqual(bindings)
    expect(() => prefs.setShortcutBindings({ 'app.new': ['Alt+P'], 'app.settings': ['Alt+P'] })).toThrow('Duplicate')
    expect(prefs.handlers['vl:shortcuts-get']()).toEqual(bindings)
    expect(pages.map((page) => page.pushed('vl:shortcuts-changed'))).toEqual([[[bindings]], [[bindings]]])
    expect([rebuilt, JSON.parse(read('shortcuts.json'))]).toEqual([1, bindings])
  })

  test.each([
    ['{"a":["Ctrl+K"],"b":["Mod+K","F7"]}', { a: ['Ctrl+K'], b: ['F7'] }],
    ['{"a":["Ctrl+K"],"b":["Shift+K"],"c":["Shift+K","F7"],"d":[]}', { a: ['Ctrl+K'], c: ['F7'], d: [] }],
    ['{"a":"Ctrl+K","B":["F6"],"c":[7,"F7"],"d":null}', { c: ['F7'] }],
    ['{"a":["F1","F2","F3","F4","F5"],"b":["F6"]}', { a: ['F1', 'F2', 'F3', 'F4'], b: ['F6'] }],
    ['{"a":["Ctrl+K"', {}],
    ['["Ctrl+K"]', {}],
  ])('a file that says %s gives %j', (text, bindings) => {
    const { prefs } = createWorld({ files: { 'shortcuts.json': text } })
    expect(prefs.handlers['vl:shortcuts-get']()).toEqual(bindings)
  })

  test.each([
    [undefined, 'CmdOrCtrl+,'],
    [[], undefined],
    [['F5'], undefined],
    [['F5', 'Shift+Mod+K'], 'Shift+CommandOrControl+K'],
  ])('%j shows as %s in the menu', (own, accelerator) => {
    const { prefs } = createWorld()
    if (own) prefs.setShortcutBindings({ 'app.settings': own })
    expect(prefs.menuAccelerator('app.settings', 'CmdOrCtrl+,')).toBe(accelerator)
  })
})

describe('a stored secret', () => {
  const token = 'xoxb-1234-abcdefgh'

  test('is unreadable in its file, comes back, and is kept out of texts from then on', async () => {
    const { prefs, secrets, shell } = createWorld()
    const path = join(temporaryFolder(), 'connectors', 'tokens.bin')
    expect(await prefs.readSecureFile(path)).toBe(undefined)
    await prefs.writeSecureFile(path, { chat: [token] })
    expect(readFileSync(path, 'latin1')).not.toContain('xoxb')
    expect([statSync(path).mode & 0o777, statSync(join(path, '..')).mode & 0o777]).toEqual([0o600, 0o700])
    expect(secrets.redactRegistered(`chat: ${token}`)).toBe('chat: [redacted]')

    const next = createWorld()
    expect(await next.prefs.readSecureFile(path)).toEqual({ chat: [token] })
    expect(next.secrets.redactRegistered(token)).toBe('[redacted]')

    shell.computer.keyring('emptied')
    await expect(prefs.readSecureFile(path)).rejects.toThrow('can’t be decrypted')
  })

  test('is never written where the system has no safe place for it', async () => {
    const { prefs, shell } = createWorld()
    const path = join(temporaryFolder(), 'voice.bin')
    await prefs.writeSecureFile(path, 'old')
    shell.computer.keyring('away')
    expect(await prefs.secureStorageAvailable()).toBe(false)
    for (const attempt of [prefs.writeSecureFile(path, token), prefs.readSecureFile(path)]) {
      await expect(attempt).rejects.toThrow('Secure storage unavailable')
    }
    shell.computer.keyring('open')
    expect(await prefs.readSecureFile(path)).toBe('old')
    expect(readdirSync(join(path, '..'))).toEqual(['voice.bin'])
  })
})
