/**
 * Which variables of the environment count. A developer can point a checkout at other programs and folders; a program
 * that a person has installed follows no such hint. The build for quality tests has a profile of its own instead.
 */
import { mkdirSync, readFileSync, realpathSync } from 'node:fs'
import { delimiter, isAbsolute, join } from 'node:path'
import type { Environment } from '#main/run/run.ts'
import type { ThisBuild } from './settings.ts'

export const DEVELOPER_OVERRIDES = [
  'RIDAVUZ_ENGINE_BIN',
  'RIDAVUZ_ENGINE_URL',
  'RIDAVUZ_ENGINE_TOKEN',
  'RIDAVUZ_UPDATE_URL',
  'RIDAVUZ_UPDATE_KEY',
  'RIDAVUZ_USER_DATA',
  'RIDAVUZ_HOME',
  'RIDAVUZ_RUNTIME_DIR',
  'XDG_CONFIG_HOME',
  'RIDAVUZ_CU_STATE_DIR',
  'RIDAVUZ_CU_RUNTIME_DIR',
  'RIDAVUZ_CU_APP_SOCKET',
  'RIDAVUZ_CU_BRIDGE_TOKEN',
  'RIDAVUZ_CU_HELPER_BIN',
  'RIDAVUZ_CONFIG_PATH',
  'RIDAVUZ_SECRET_BACKEND',
  'RIDAVUZ_NO_HOME_FOLDER',
  'RIDAVUZ_PLATFORM_FILE',
]

const qa = { name: 'Ridavuz QA', appId: 'invalid.ridavuz.qa' }

/** Changes the environment to what this build goes by. Throws when the build for quality tests isn't kept apart. */
export function settleEnvironment(build: ThisBuild, environment: Environment, warn: (line: string) => void) {
  keepAbsolutePaths(environment)
  if (!build.packaged) return
  if (build.name === qa.name) return applyQaProfile(readQaReceipt(build.resources ?? ''), environment)
  const set = DEVELOPER_OVERRIDES.filter((name) => environment[name])
  if (set.length === 0) return
  for (const name of set) delete environment[name]
  warn(`[ridavuz] packaged build ignores developer environment overrides: ${set.join(', ')}`)
}

/**
 * With "." in PATH, a stranger's folder would choose what runs. We look for our own programs elsewhere anyway, but the
 * scripts among them look for theirs: the Engine for its interpreter, the browser's starter for a dozen tools.
 */
function keepAbsolutePaths(environment: Environment) {
  // Windows allows quotes around an entry.
  const kept = environment.PATH?.split(delimiter).filter((folder) => isAbsolute(folder.replace(/^"/, '')))
  // An empty PATH means "." too; without any, the system's own holds.
  if (kept?.length) environment.PATH = kept.join(delimiter)
  else delete environment.PATH
}

interface QaProfile {
  stateRoot: string
  updateUrl: string
}

/** Checked by hand: this runs before the browser is started, which would else wait for the validator to load. */
function readQaReceipt(resources: string): QaProfile {
  try {
    const receipt = JSON.parse(readFileSync(join(resources, 'package-receipt.json'), 'utf8'))
    const { stateRoot, updateUrl } = receipt.qa
    const isSound = isAbsolute(stateRoot) && typeof updateUrl === 'string' && isLocalFeed(updateUrl)
    if (receipt.appId === qa.appId && isSound) return { stateRoot, updateUrl }
  } catch {
    // What can't be read is as good as none.
  }
  throw new Error('The QA package has no valid isolated profile and local update feed.')
}

function isLocalFeed(text: string) {
  const url = URL.parse(text)
  if (url?.protocol !== 'http:' || url.hostname !== '127.0.0.1' || !url.port || url.port === '0') return false
  return url.pathname === '/' && !url.username && !url.password && !url.search && !url.hash
}

function applyQaProfile({ stateRoot, updateUrl }: QaProfile, environment: Environment) {
  makeFolder(stateRoot, 'The QA profile path must not redirect to another location.')
  const folders = {
    HOME: 'user-home',
    RIDAVUZ_USER_DATA: 'user-data',
    RIDAVUZ_HOME: 'home',
    RIDAVUZ_RUNTIME_DIR: 'runtime',
    XDG_CONFIG_HOME: 'xdg',
    RIDAVUZ_CU_STATE_DIR: 'cu',
  }
  for (const [name, folder] of Object.entries(folders)) {
    environment[name] = join(stateRoot, folder)
    makeFolder(join(stateRoot, folder), 'The QA profile must not redirect to another location.')
  }
  environment.RIDAVUZ_CONFIG_PATH = join(stateRoot, 'home', 'config.toml')
  environment.RIDAVUZ_SECRET_BACKEND = 'file'
  environment.RIDAVUZ_NO_HOME_FOLDER = '1'
  environment.RIDAVUZ_CU_APP_SOCKET = join(stateRoot, 'cu', 'app.sock')
  environment.RIDAVUZ_UPDATE_URL = updateUrl
  for (const name of ['ENGINE_BIN', 'ENGINE_URL', 'ENGINE_TOKEN', 'UPDATE_CHANNEL'])
    delete environment[`RIDAVUZ_${name}`]
}

/** A link in its place would lead what belongs to the tests into somebody's own files. */
function makeFolder(path: string, redirected: string) {
  mkdirSync(path, { recursive: true, mode: 0o700 })
  if (realpathSync.native(path) !== path) throw new Error(redirected)
}
