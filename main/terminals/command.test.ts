/*
 * Checks which program and arguments a terminal starts with, and which variables it gets. Tables
 * feed chooseShell and profileCommand a made-up system, environment and list of programs, and
 * compare path and arguments joined by spaces. Further tests cover the parsers of ssh hosts and
 * WSL distributions and the filter for the environment. Nothing is started, so the Windows rows
 * run on any system.
 */
import { expect, test } from 'vitest'
import type { TerminalProfile } from '#core/records/terminals.ts'
import { chooseShell, profileCommand } from './command.ts'
import { terminalEnvironment } from './environment.ts'
import { parseDistributions, parseSshHosts } from './profiles.ts'

const core = 'C:\\Program Files\\PowerShell\\7\\pwsh.exe'
/**
 * Lies outside C:\Windows, so it is found only when SystemRoot is followed.
 */
const old = 'D:\\Win\\System32\\WindowsPowerShell\\v1.0\\powershell.exe'

// A bare 'fish' is passed over although isProgram accepts it, because a wished shell must begin
// with a slash. In the last Linux row nothing is found, and /bin/sh is returned unchecked.
test.each<[system: NodeJS.Platform, environment: Record<string, string>, programs: string[], command: string]>([
  ['linux', { SHELL: ' /bin/fish ' }, ['/bin/fish', '/bin/bash'], '/bin/fish -l'],
  ['linux', { SHELL: 'fish' }, ['fish', '/usr/bin/own', '/bin/bash'], '/usr/bin/own -l'],
  ['darwin', { SHELL: '/gone' }, ['/bin/bash', '/bin/zsh'], '/bin/zsh -l'],
  ['linux', {}, [], '/bin/sh -l'],
  ['win32', { PATH: 'C:\\a;C:\\b' }, ['C:\\b\\pwsh.exe', core], 'C:\\b\\pwsh.exe -NoLogo'],
  ['win32', {}, [core, old], `${core} -NoLogo`],
  ['win32', { SystemRoot: 'D:\\Win' }, [old], `${old} -NoLogo`],
  ['win32', { ComSpec: 'C:\\cmd.exe' }, [], 'C:\\cmd.exe'],
])('on %s with %j and %j the shell is %s', (system, environment, programs, command) => {
  const isProgram = (path: string) => programs.includes(path)
  const { path, args } = chooseShell({ system, environment, isProgram, loginShell: '/usr/bin/own' })
  expect([path, ...args].join(' ')).toBe(command)
})

test.each<[system: NodeJS.Platform, profile: TerminalProfile, command: string | null]>([
  ['linux', { kind: 'ssh', name: 'build-1.local' }, '/usr/bin/ssh -- build-1.local'],
  ['linux', { kind: 'ssh', name: '-oProxyCommand=x' }, null],
  ['linux', { kind: 'ssh', name: '*' }, null],
  ['linux', { kind: 'wsl', name: 'Debian' }, null],
  ['win32', { kind: 'wsl', name: 'My Linux' }, 'C:\\Windows\\System32\\wsl.exe --distribution My Linux --cd ~'],
])('on %s %j is %s', (system, profile, command) => {
  const found = profileCommand(profile, { system, environment: {} })
  // A null result stays null here instead of failing on its path.
  expect(found && [found.path, ...found.args].join(' ')).toBe(command)
})

test('hosts come from the names in the settings of ssh, distributions from their list', () => {
  // The second 'one' is dropped as a duplicate. HostName has neither a space nor an equals sign
  // after 'host', and the Match line doesn't begin with it, so neither gives a name.
  const config = 'Host one *.example !two "three" # four\n  HostName one.example\nhost=five\nHOST one\nMatch host six\n'
  expect(parseSshHosts(config)).toEqual(['one', 'three', 'five'])
  expect(parseDistributions(Buffer.from('Debian\r\n\r\nÚbuntu 24\r\n', 'utf16le'))).toEqual(['Debian', 'Úbuntu 24'])
})

test('a shell gets the variables of the person, and neither ours nor our keys', () => {
  // 'me' is shorter than eight characters and so doesn't count as a secret; otherwise HOME would
  // go too. The empty LANG gets the default.
  const all = {
    HOME: '/home/me',
    RIDAVUZ_X: '1',
    npm_config_x: '1',
    Node_Options: '1',
    COPY: 'a key-12345678',
    LANG: '',
  }
  expect(terminalEnvironment(all, ['key-12345678', undefined, 'me'])).toEqual({
    HOME: '/home/me',
    TERM: 'xterm-256color',
    COLORTERM: 'truecolor',
    LANG: 'en_US.UTF-8',
  })
})
