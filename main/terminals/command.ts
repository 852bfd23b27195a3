/** What runs in a terminal: the person's shell, or the way to another computer or system. */
import { join, win32 } from 'node:path'
import type { TerminalProfile } from '#core/records/terminals.ts'
import type { Environment } from '#main/run/run.ts'

export interface Command {
  path: string
  args: string[]
}

export interface Computer {
  system: NodeJS.Platform
  environment: Environment
  /** Whether this is a program that the person may run. */
  isProgram(path: string): boolean
  /** What the system has as the person's shell; empty when it doesn't say. */
  loginShell: string
}

export function chooseShell({ system, environment, isProgram, loginShell }: Computer): Command {
  if (system === 'win32') return chooseWindowsShell(environment, isProgram)
  const wished = [environment.SHELL?.trim() ?? '', loginShell].filter((path) => path.startsWith('/'))
  const path = [...wished, '/bin/zsh', '/bin/bash', '/bin/sh'].find(isProgram) ?? '/bin/sh'
  return { path, args: ['-l'] }
}

function chooseWindowsShell(environment: Environment, isProgram: (path: string) => boolean): Command {
  const folders = (environment.PATH ?? environment.Path ?? '').split(';').filter(Boolean)
  const inPath = (name: string) => folders.map((folder) => win32.join(folder, name))
  const programs = [environment.ProgramFiles, environment['ProgramFiles(x86)'], 'C:\\Program Files']
  const installed = programs.flatMap((folder) => (folder ? [win32.join(folder, 'PowerShell', '7', 'pwsh.exe')] : []))
  const root = environment.SystemRoot || environment.windir || 'C:\\Windows'
  const old = win32.join(root, 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe')
  const path = [...inPath('pwsh.exe'), ...installed, ...inPath('powershell.exe'), old].find(isProgram)
  return path ? { path, args: ['-NoLogo'] } : { path: environment.ComSpec || 'cmd.exe', args: [] }
}

/** Neither can begin with a dash, so neither can be an option. */
export const isHostAlias = (name: string) => name.length <= 253 && /^[a-z\d][\w.-]*$/i.test(name)
export const isDistribution = (name: string) => name.length <= 128 && /^[\p{L}\p{N}][\p{L}\p{N}._ -]*$/u.test(name)

export const systemProgram = ({ SystemRoot }: Environment, ...names: string[]) =>
  win32.join(SystemRoot || 'C:\\Windows', 'System32', ...names)

/** Null when there is no such way from here. */
export function profileCommand(
  { kind, name }: TerminalProfile,
  { system, environment }: Pick<Computer, 'system' | 'environment'>,
): Command | null {
  const windows = system === 'win32'
  if (kind === 'ssh' && isHostAlias(name)) {
    const path = windows ? systemProgram(environment, 'OpenSSH', 'ssh.exe') : join('/usr/bin', 'ssh')
    return { path, args: ['--', name] }
  }
  if (kind === 'wsl' && windows && isDistribution(name)) {
    return { path: systemProgram(environment, 'wsl.exe'), args: ['--distribution', name, '--cd', '~'] }
  }
  return null
}
