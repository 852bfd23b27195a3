/*
 * Checks what a start decides from its environment, its words and its place on the disk. Most
 * tests pass the system, the home folder or the build as arguments, so the answers don't depend on
 * the computer that runs them. The tests of the quality build go through real folders and links,
 * because its checks read a receipt and compare real paths. Tests share no folder: each takes a
 * temporary one of its own.
 */
import { mkdirSync, readdirSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { platformWebOrigin } from '#main/account/platform.ts'
import { temporaryFolder } from '#main/files/testing.ts'
import type { Environment } from '#main/run/run.ts'
import { settleEnvironment } from './profile.ts'
import { runsWithoutSandbox } from './sandbox.ts'
import { folderToOpen, readBuild, type ThisBuild, userDataFolder } from './settings.ts'
import { needsReducedMotion } from './switches.ts'

const build = (more: Partial<ThisBuild> = {}): ThisBuild => ({
  ...{ packaged: true, resources: null, name: 'Ridavuz', version: '0.10.5', platform: 'linux' },
  ...more,
})

/**
 * `settleEnvironment` changes the object that it is given, and this returns the same object. A
 * test that uses its variables twice must therefore pass a copy each time.
 */
function settled(given: ThisBuild, environment: Environment) {
  const warnings: string[] = []
  settleEnvironment(given, environment, (line) => warnings.push(line))
  return { environment, warnings }
}

test('an installed program follows no hint of a developer, and says which it left out; a checkout follows them', () => {
  // LANG isn't among DEVELOPER_OVERRIDES, so it stays. The warning lists the names in the order of
  // that list.
  const given = { RIDAVUZ_ENGINE_URL: 'http://127.0.0.1:1/', XDG_CONFIG_HOME: '', RIDAVUZ_HOME: '/x', LANG: 'C' }
  expect(settled(build(), { ...given })).toEqual({
    environment: { XDG_CONFIG_HOME: '', LANG: 'C' },
    warnings: ['[ridavuz] packaged build ignores developer environment overrides: RIDAVUZ_ENGINE_URL, RIDAVUZ_HOME'],
  })
  expect(settled(build({ packaged: false }), { ...given })).toEqual({ environment: given, warnings: [] })
})

test.each([
  ['.:/usr/bin::tools:/bin:', { PATH: '/usr/bin:/bin' }],
  ['.', {}],
])('of the PATH "%s" only what no folder can answer for is left', (PATH, left) => {
  // The first PATH splits into ".", "/usr/bin", "", "tools", "/bin" and "", of which two are
  // absolute. Of the second nothing is left, so the variable has to go: `toStrictEqual` would
  // notice a PATH that is there but undefined.
  expect(settled(build({ packaged: false }), { PATH }).environment).toStrictEqual(left)
})

/**
 * Writes a sound receipt, in which `qa` replaces single fields of the profile and `receipt` those
 * of the whole. The state folder is only named, not made, so that a test can put a link in its
 * place first.
 */
function qaBuild({ receipt = {} as object, qa = {} as object } = {}) {
  const root = temporaryFolder()
  const stateRoot = join(root, 'state')
  const said = { appId: 'invalid.ridavuz.qa', qa: { stateRoot, updateUrl: 'http://127.0.0.1:99/', ...qa }, ...receipt }
  writeFileSync(join(root, 'package-receipt.json'), JSON.stringify(said))
  return { root, stateRoot, build: build({ name: 'Ridavuz QA', resources: root }) }
}

test('the build for quality tests keeps everything in its own place', () => {
  const { stateRoot, build: own } = qaBuild()
  // HOME is replaced, though it is no developer override. The last two variables must be gone, and
  // the exact comparison below shows it.
  const { environment } = settled(own, { HOME: '/home/ada', RIDAVUZ_ENGINE_BIN: '/x', RIDAVUZ_UPDATE_CHANNEL: 'beta' })
  expect(environment).toEqual({
    HOME: `${stateRoot}/user-home`,
    RIDAVUZ_USER_DATA: `${stateRoot}/user-data`,
    RIDAVUZ_HOME: `${stateRoot}/home`,
    RIDAVUZ_RUNTIME_DIR: `${stateRoot}/runtime`,
    XDG_CONFIG_HOME: `${stateRoot}/xdg`,
    RIDAVUZ_CU_STATE_DIR: `${stateRoot}/cu`,
    RIDAVUZ_CONFIG_PATH: `${stateRoot}/home/config.toml`,
    RIDAVUZ_SECRET_BACKEND: 'file',
    RIDAVUZ_NO_HOME_FOLDER: '1',
    RIDAVUZ_CU_APP_SOCKET: `${stateRoot}/cu/app.sock`,
    RIDAVUZ_UPDATE_URL: 'http://127.0.0.1:99/',
  })
  // The mask leaves only the permission bits. The six are the folders of the profile; the
  // configuration file and the socket are merely named in the environment.
  expect(readdirSync(stateRoot).map((name) => statSync(join(stateRoot, name)).mode & 0o777)).toEqual(
    Array(6).fill(0o700),
  )
})

// Each row spoils one thing in a sound receipt. JSON leaves out an undefined field, so "no place"
// makes `isAbsolute` throw, and the catch in `readQaReceipt` turns that into the same refusal as
// the others.
test.each([
  ['another program', { receipt: { appId: 'invalid.ridavuz' } }],
  ['no place', { qa: { stateRoot: undefined } }],
  ['a place that depends on where it starts', { qa: { stateRoot: 'state' } }],
  ['a feed in the network', { qa: { updateUrl: 'http://10.0.0.1:99/' } }],
  ['a feed without a port', { qa: { updateUrl: 'http://127.0.0.1/' } }],
  ['a feed with more than an address', { qa: { updateUrl: 'http://127.0.0.1:99/feed' } }],
])('it refuses a receipt with %s', (_, given) => {
  expect(() => settled(qaBuild(given).build, {})).toThrow(
    'The QA package has no valid isolated profile and local update feed.',
  )
})

test('it refuses a place that leads elsewhere', () => {
  const one = qaBuild()
  const elsewhere = join(one.root, 'elsewhere')
  mkdirSync(elsewhere)
  // The target exists, so `mkdirSync` is content with the link, and only the comparison with the
  // real path finds it out.
  symlinkSync(elsewhere, one.stateRoot)
  expect(() => settled(one.build, {})).toThrow('The QA profile path must not redirect to another location.')
  const two = qaBuild()
  mkdirSync(two.stateRoot)
  // Here the root is sound and one folder in it is the link, which has a message of its own.
  symlinkSync(elsewhere, join(two.stateRoot, 'home'))
  expect(() => settled(two.build, {})).toThrow('The QA profile must not redirect to another location.')
})

test('settings of a start', () => {
  expect(userDataFolder({ RIDAVUZ_USER_DATA: '  ' }, 'linux', '/home/ada')).toBe('/home/ada/.config/Ridavuz')
  const folder = join(temporaryFolder(), 'new')
  // The flag and the link are passed over. The folder doesn't exist yet: `folderToOpen` makes it,
  // and the lines below write into it.
  expect(folderToOpen(['--flag', 'ridavuz://c/1', folder], { packaged: false })).toBe(folder)
  expect(folderToOpen(['ridavuz://c/1'], { packaged: false })).toBeNull()
  expect(readBuild(folder, 'freebsd')).toMatchObject({ packaged: false, name: 'Ridavuz', platform: 'other' })
  const elsewhere = { RIDAVUZ_PLATFORM_URL: 'http://127.0.0.1:4790/' }
  // Only the origin is kept, so the final slash is gone.
  expect(readBuild(folder, 'linux', elsewhere).addresses?.account).toBe('http://127.0.0.1:4790')
  const write = (note: object) => writeFileSync(join(folder, 'build.json'), JSON.stringify(note))
  // From here on the folder has a `build.json`, so it counts as packaged and the address in the
  // environment no longer matters.
  write({ name: 'Ridavuz QA' })
  const qa = readBuild(folder, 'linux', elsewhere)
  expect(qa).toMatchObject({ packaged: true, name: 'Ridavuz QA', resources: folder })
  expect(qa.addresses?.account).toBeUndefined()
  write({ name: 'Ridavuz', accounts: true })
  // With accounts the address is the platform's own, whatever the environment says.
  expect(readBuild(folder).addresses?.account).toBe(platformWebOrigin)
})

// Each later row changes one thing of the first, and that alone turns the answer.
test.each([
  ['win32', 'x64', true, 2, true],
  ['win32', 'x64', true, 3, false],
  ['win32', 'x64', false, 2, false],
  ['win32', 'arm64', true, 2, false],
  ['linux', 'x64', true, 2, false],
] as const)(
  'on %s, %s (translated: %s) with %i processors moving things rest: %s',
  (system, architecture, translated, processors, rest) => {
    expect(needsReducedMotion(system, architecture, translated, processors)).toBe(rest)
  },
)

// The switch counts for anybody, even in a checkout; root counts only in an installed program.
test.each([
  [['--no-sandbox'], false, false, true],
  [[], true, true, true],
  [[], true, false, false],
  [[], false, true, false],
])('with %j, as root: %s, installed: %s, pages would lack their sandbox: %s', (words, isRoot, packaged, without) => {
  expect(runsWithoutSandbox(words, isRoot, build({ packaged }))).toBe(without)
})
