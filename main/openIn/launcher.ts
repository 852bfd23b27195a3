/** Where a program lies on this computer, and how it is told which folder to open. */
import { posix, win32 } from 'node:path'
import type { KnownProgram } from './targets.ts'

export type OpenInLauncher =
  { kind: 'file_manager' } | { kind: 'mac_app'; appPath: string } | { kind: 'bin'; binPath: string }

/** What must be known of the computer. */
export interface Computer {
  system: NodeJS.Platform
  home: string
  /** The folders in which programs are found by name. */
  path: readonly string[]
  /** Where Windows keeps what this person alone has installed. */
  localPrograms: string | null
  exists(path: string): boolean
  isProgram(path: string): boolean
}

export function resolveOpenInLauncher(program: KnownProgram, computer: Computer): OpenInLauncher | null {
  const { system, home, path, localPrograms, exists, isProgram } = computer
  const { join, isAbsolute } = system === 'win32' ? win32 : posix
  if (program.id === 'file_manager') return { kind: 'file_manager' }

  const places = ['/Applications', join(home, 'Applications'), '/System/Applications', '/System/Applications/Utilities']
  const bundles = system === 'darwin' ? (program.bundles ?? []) : []
  const appPath = bundles.flatMap((name) => places.map((place) => join(place, name))).find(exists)
  if (appPath) return { kind: 'mac_app', appPath }

  const own = system === 'win32' && localPrograms ? (program.windowsPlaces ?? []) : []
  const names = (system === 'win32' ? program.windowsNames : program.names) ?? []
  const binPath =
    own.map((place) => join(localPrograms!, place)).find(exists) ??
    names.flatMap((name) => path.filter(isAbsolute).map((folder) => join(folder, name))).find(isProgram)
  return binPath ? { kind: 'bin', binPath } : null
}

export function openInArguments(
  id: KnownProgram['id'],
  binPath: string,
  folder: string,
  system: NodeJS.Platform,
): string[] {
  const name = (system === 'win32' ? win32 : posix).basename(binPath).toLowerCase()
  if (system === 'win32') return id === 'terminal' && name === 'wt.exe' ? ['-d', folder] : [folder]
  if (id === 'ghostty' || name === 'ghostty') return [`--working-directory=${folder}`]
  if (id !== 'terminal') return [folder]
  // Others begin in the folder that they are started in.
  return terminalOptions[name]?.concat(folder) ?? []
}

const terminalOptions: Record<string, string[]> = {
  'gnome-terminal': ['--working-directory'],
  alacritty: ['--working-directory'],
  konsole: ['--workdir'],
  kitty: ['--directory'],
  wezterm: ['start', '--cwd'],
}
