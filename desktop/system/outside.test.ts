/*
 * Checks which programs are called, with which arguments, and what the caller hears about it. The
 * first half gives `createOutside` a pretended system and a `start` that only notes its calls, so
 * the rules for Linux, macOS and Windows are checked without opening anything. The second half
 * runs real shell scripts through `createProgramStarter`, to see what reaches a program and how
 * its end becomes an outcome. The last table looks at the environment alone, which decides what
 * other programs may learn.
 */
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import { createOutside } from './outside.ts'
import { createProgramStarter, type Environment, environmentForOthers, type Outcome } from './programs.ts'

/** What was started, and the answer, on a system that has these programs. */
async function ask(
  system: string,
  programs: Record<string, Outcome>,
  way: 'openUrl' | 'openPath' | 'showFile',
  what: string,
) {
  const started: string[][] = []
  const outside = createOutside({
    system,
    // A path is there unless it contains "missing", so the tables choose the case by the name
    // alone.
    exists: async (path) => !path.includes('missing'),
    start: async (name, given) => {
      started.push([name, ...given])
      // A program that the table doesn't list counts as not installed.
      return programs[name] ?? 'missing'
    },
  })
  return { answer: await outside[way](what), started }
}

/**
 * The Explorer reports failure even when it has opened something, so `failed` must still lead to a
 * good answer in the Windows rows.
 */
const all: Record<string, Outcome> = {
  'xdg-open': 'started',
  gio: 'started',
  gdbus: 'started',
  open: 'started',
  'rundll32.exe': 'started',
  'explorer.exe': 'failed',
}
const select = (url: string) => [
  'gdbus',
  'call',
  '--session',
  '--timeout=2',
  '--dest=org.freedesktop.FileManager1',
  '--object-path=/org/freedesktop/FileManager1',
  '--method=org.freedesktop.FileManager1.ShowItems',
  `['${url}']`,
  '',
]
// The columns are system, method, input, answer and the calls expected. `openPath` answers null
// when it worked and a sentence when not, the other two true or false. Where the input is refused
// the list of calls is empty: "--help" is no address and "-c" no full path, so neither can reach a
// program as an option.
test.each([
  ['linux', 'openUrl', 'https://a.example/?b=$(c)&d', true, [['xdg-open', 'https://a.example/?b=$(c)&d']]],
  ['darwin', 'openUrl', 'mailto:me@a.example', true, [['open', 'mailto:me@a.example']]],
  [
    'win32',
    'openUrl',
    'https://a.example/"x"',
    true,
    [['rundll32.exe', 'url.dll,FileProtocolHandler', 'https://a.example/%22x%22']],
  ],
  ['linux', 'openUrl', '--help', false, []],
  ['linux', 'openPath', '/a b/-c', null, [['xdg-open', '/a b/-c']]],
  ['linux', 'openPath', '-c', '"-c" is no full path.', []],
  ['linux', 'openPath', '/missing', '"/missing" is not there.', []],
  ['win32', 'openPath', 'C:/a b', null, [['explorer.exe', '"C:\\a b"']]],
  ['linux', 'showFile', "/it's/a b", true, [select('file:///it%27s/a%20b')]],
  ['darwin', 'showFile', '/a/b', true, [['open', '-R', '/a/b']]],
  ['win32', 'showFile', 'C:\\a b\\c', true, [['explorer.exe', '/select,"C:\\a b\\c"']]],
  ['linux', 'showFile', '/a/missing', false, []],
] as const)('%s: %s %s', async (system, way, what, answer, started) => {
  expect(await ask(system, all, way, what)).toEqual({ answer, started })
})

test('another program helps out, and when none does that is said', async () => {
  // The order matters: `gio` is tried only after `xdg-open` has failed.
  const only = await ask('linux', { 'xdg-open': 'failed', gio: 'started' }, 'openUrl', 'https://a.example/')
  expect(only).toEqual({
    answer: true,
    started: [
      ['xdg-open', 'https://a.example/'],
      ['gio', 'open', 'https://a.example/'],
    ],
  })
  // With no `gdbus` the file can't be selected, so the folder that holds it is opened instead.
  expect((await ask('linux', { 'xdg-open': 'started' }, 'showFile', '/a/b')).started.at(-1)).toEqual(['xdg-open', '/a'])
  expect((await ask('linux', {}, 'openUrl', 'https://a.example/')).answer).toBe(false)
  expect((await ask('linux', {}, 'openPath', '/a')).answer).toBe('No program opened "/a".')
  expect((await ask('win32', {}, 'openPath', 'C:\\a')).answer).toBe('No program opened "C:\\a".')
})

test('a program gets its arguments as they are, and nothing that is secret', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'outside-'))
  const program = (name: string, script: string) => {
    writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`)
    chmodSync(join(folder, name), 0o755)
  }
  // Notes each argument with a bar behind it, so that one split at a space or expanded by a shell
  // would show. `$@` is left to the script, while the folder is filled in here.
  program('show', `printf '%s|' "$@" > "${folder}/given"; env > "${folder}/env"`)
  program('fail', 'exit 3')
  program('stay', 'sleep 4; exit 3')
  // The usual PATH stays at the end, as the scripts need `env` and `sleep`.
  const environment: Environment = { PATH: `.:${folder}:${process.env.PATH}`, LANG: 'cs_CZ.UTF-8', MY_TOKEN: 'hidden' }
  const clock = createTestClock()
  const start = createProgramStarter(environment, 'linux', clock)
  expect(await start('show', ['$(id)', 'a b', '; ls'])).toBe('started')
  expect(readFileSync(join(folder, 'given'), 'utf8')).toBe('$(id)|a b|; ls|')
  expect(readFileSync(join(folder, 'env'), 'utf8')).toContain('LANG=cs_CZ')
  expect(readFileSync(join(folder, 'env'), 'utf8')).not.toContain('hidden')
  expect(await start('fail', [])).toBe('failed')
  expect(await start('none', [])).toBe('missing')
  // Not awaited yet, because the answer depends on the test clock, which moves only in the next
  // line. After 2.5 seconds of it a program that still runs counts as started; waiting for its
  // real end would give `failed`, from exit code 3.
  const staying = start('stay', [])
  await clock.advance(2_500)
  expect(await staying).toBe('started')
  rmSync(folder, { recursive: true })
  expect(existsSync(folder)).toBe(false)
})

// A variable is held back for its name, or for its value. KEYBOARD stays, since KEY is only part
// of a word there. In the last row the address goes because it contains the token's value, while
// OTHER, one letter shorter, doesn't contain it and stays.
test.each([
  [{ HOME: '/me', DISPLAY: ':0', XDG_RUNTIME_DIR: '/run/user/1' }, ['HOME', 'DISPLAY', 'XDG_RUNTIME_DIR']],
  [{ RIDAVUZ_HOME: '/me', npm_config_x: '1', NODE_OPTIONS: '--inspect', A: undefined }, []],
  [{ GIT_TOKEN: 'x', AWS_SECRET_ACCESS_KEY: 'x', MODEL_API_KEY: 'x', DB_PASSWORD: 'x', KEYBOARD: 'x' }, ['KEYBOARD']],
  [{ RIDAVUZ_ENGINE_TOKEN: 'abcdefgh', URL: 'http://x/?t=abcdefgh', OTHER: 'abcdefg' }, ['OTHER']],
] as [Environment, string[]][])('of %j others get %j', (environment, names) => {
  expect(Object.keys(environmentForOthers(environment))).toEqual(names)
})
