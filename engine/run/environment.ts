/**
 * What a program that the Engine starts may know of the Engine's own environment. The keys in it open the Engine, the
 * account and every connector, so they leave `process.env` before anything else runs, and no child ever gets one.
 */

import { gitPlaceVariables } from '#core/git/options.ts'

const isKey = (name: string) => /^RIDAVUZ_.*(TOKEN|SECRET|KEY)/i.test(name)

const isOurs = (name: string) =>
  /^(RIDAVUZ_|ELECTRON_|NPM_)/i.test(name) ||
  /^(__CFBundleIdentifier|NODE_OPTIONS)$/i.test(name) ||
  // Set when this application was started by a hook of some repository.
  gitPlaceVariables.includes(name)

/** Takes the keys out of an environment; the answer holds them by name. Call it once, first of all, on `process.env`. */
export function takeKeys(environment: NodeJS.ProcessEnv): Record<string, string> {
  const keys: Record<string, string> = {}
  for (const [name, value] of Object.entries(environment)) {
    if (!isKey(name)) continue
    if (value) keys[name] = value
    delete environment[name]
  }
  return keys
}

/**
 * The environment of a child, built anew: without variables that steer this application or the runtime it is written
 * for, and without any whose value holds one of `keys`, whatever its name. Programs are looked for in absolute folders
 * only; a relative one would mean "whatever lies in the folder we work in".
 */
export function cleanEnvironment(environment: NodeJS.ProcessEnv, keys: Iterable<string> = []): Record<string, string> {
  const secrets = [...keys].filter((key) => key.length >= 8)
  const clean: Record<string, string> = {}
  for (const [name, value] of Object.entries(environment)) {
    if (value === undefined || isOurs(name) || secrets.some((secret) => value.includes(secret))) continue
    clean[name] = /^path$/i.test(name) ? absoluteEntries(value).join(separator) : value
  }
  clean.TERM = 'xterm-256color'
  clean.COLORTERM = 'truecolor'
  clean.LANG ||= 'en_US.UTF-8'
  return clean
}

const needed = [
  'HOME|LOGNAME|USER|SHELL|PATH|TERM|LANG|LC_\\w+|TZ|TMPDIR|XDG_\\w+|DISPLAY|WAYLAND_DISPLAY|XAUTHORITY',
  'APPDATA|LOCALAPPDATA|HOMEDRIVE|HOMEPATH|USERNAME|USERPROFILE|PROGRAM(FILES.*|DATA)|PATHEXT|COMSPEC',
  'PROCESSOR_ARCHITECTURE|SYSTEMDRIVE|SYSTEMROOT|WINDIR|TEMP|TMP',
  // Without these nothing gets out of some offices.
  '(HTTPS?|ALL|NO)_PROXY|NODE_EXTRA_CA_CERTS|SSL_CERT_(FILE|DIR)',
]
const isNeeded = new RegExp(`^(${needed.join('|')})$`, 'i')

/** Of a clean environment what every program needs, and none of the keys that the person keeps there for others. */
export const sparseEnvironment = (clean: Record<string, string>): Record<string, string> =>
  Object.fromEntries(Object.entries(clean).filter(([name]) => isNeeded.test(name)))

const windows = process.platform === 'win32'
const separator = windows ? ';' : ':'

export const absoluteEntries = (path: string) =>
  path.split(separator).filter((entry) => (windows ? /^([a-z]:[\\/]|\\\\)/i.test(entry) : entry.startsWith('/')))
