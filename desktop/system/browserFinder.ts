/**
 * Finds the Chromium-family browser that shows the application's pages: the person's setting, then PATH, then the
 * places where the three systems install one. Imports nothing but Node, because the set-up script asks here too.
 */
import { accessSync, constants, statSync } from 'node:fs'
import { posix, win32 } from 'node:path'

export interface BrowserSearch {
  environment?: Readonly<Record<string, string | undefined>>
  system?: string
  /** Whether a path is a program that can be started. */
  exists?(path: string): boolean
}

const commands = [
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'microsoft-edge',
  'microsoft-edge-stable',
  'brave-browser',
  'brave',
  'vivaldi',
  'vivaldi-stable',
  'google-chrome-beta',
  'google-chrome-unstable',
  'microsoft-edge-beta',
  'microsoft-edge-dev',
]

const linuxPlaces = [
  ...['/usr/bin', '/usr/local/bin'].flatMap((folder) => commands.map((name) => `${folder}/${name}`)),
  '/usr/lib/chromium/chromium',
  '/usr/lib64/chromium-browser/chromium-browser',
  '/opt/google/chrome/chrome',
  '/opt/microsoft/msedge/msedge',
  '/opt/brave.com/brave/brave',
  '/opt/vivaldi/vivaldi',
  '/snap/bin/chromium',
]

const macApplications = ['Chromium', 'Google Chrome', 'Microsoft Edge', 'Brave Browser', 'Vivaldi']

const windowsPlaces = [
  'Chromium\\Application\\chrome.exe',
  'Google\\Chrome\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
  'BraveSoftware\\Brave-Browser\\Application\\brave.exe',
  'Vivaldi\\Application\\vivaldi.exe',
]

/**
 * The browser's path, or null. A setting (`RIDAVUZ_BROWSER`: a path, or a command in PATH) is the person's choice: when
 * it leads nowhere, nothing else is taken in its place.
 */
export function findBrowser(search: BrowserSearch = {}): string | null {
  const { environment = process.env, system = process.platform, exists = isProgram } = search
  const windows = system === 'win32'
  const path = windows ? win32 : posix

  // Relative entries would let the folder that we happen to stand in choose the program.
  const folders = (environment['PATH'] ?? environment['Path'] ?? '')
    .split(path.delimiter)
    .filter((folder) => path.isAbsolute(folder))
  const inPath = (name: string) => {
    const file = windows && !/\.exe$/i.test(name) ? `${name}.exe` : name
    return folders.map((folder) => path.join(folder, file))
  }

  const wanted = environment['RIDAVUZ_BROWSER']?.trim()
  if (wanted) {
    const named = path.basename(wanted) === wanted ? inPath(wanted) : [path.resolve(wanted)]
    return named.find(exists) ?? null
  }

  const names = windows ? ['chromium', 'chrome', 'msedge', 'brave', 'vivaldi'] : commands
  const all = [...names.flatMap(inPath), ...usualPlaces(system, environment)]
  // A browser from a snap may neither pass on the control pipe nor read hidden folders: only when there is no other.
  const snap = (candidate: string) => candidate.startsWith('/snap/')
  return all.find((candidate) => !snap(candidate) && exists(candidate)) ?? all.filter(snap).find(exists) ?? null
}

function usualPlaces(system: string, environment: Readonly<Record<string, string | undefined>>): string[] {
  if (system === 'win32') {
    const roots = ['ProgramFiles', 'ProgramFiles(x86)', 'LOCALAPPDATA'].flatMap((name) => environment[name] || [])
    return windowsPlaces.flatMap((place) => roots.map((root) => win32.join(root, place)))
  }
  if (system === 'darwin') {
    const roots = ['/Applications', ...(environment['HOME'] ? [`${environment['HOME']}/Applications`] : [])]
    return macApplications.flatMap((name) => roots.map((root) => `${root}/${name}.app/Contents/MacOS/${name}`))
  }
  return linuxPlaces
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    return statSync(path).isFile()
  } catch {
    return false
  }
}
