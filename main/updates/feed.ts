/** Whether this copy updates itself, and from where. */
import type { KeyObject } from 'node:crypto'
import { accessSync, constants } from 'node:fs'
import { dirname } from 'node:path'
import type { Environment } from '#main/run/run.ts'
import { runningProgram, type ThisBuild } from '#main/start/settings.ts'
import { type Channel, readKey } from './release.ts'

export interface UpdateFeed {
  /** A folder: it ends with "/". */
  url: URL
  key: KeyObject
  /** The file that runs, and that a new version takes the place of. */
  program: string
}

/** Null: this copy is updated the way it was installed. */
export function readUpdateFeed(build: ThisBuild, environment: Environment): UpdateFeed | null {
  const program = runningProgram(build, environment)
  const url = readFeedUrl(environment.RIDAVUZ_UPDATE_URL?.trim() || build.updates?.url)
  const key = readKey((build.packaged ? build.updates?.key : environment.RIDAVUZ_UPDATE_KEY) ?? '')
  return program && url && key && canReplace(program) ? { url, key, program } : null
}

/** Not where somebody else has installed it for this person. */
function canReplace(program: string) {
  try {
    accessSync(dirname(program), constants.W_OK)
    return true
  } catch {
    return false
  }
}

export function readFeedUrl(text: string | undefined): URL | null {
  const url = URL.parse(text ?? '')
  if (!url || url.username || url.password || url.search || url.hash) return null
  if (url.protocol !== 'https:' && !(url.protocol === 'http:' && isLoopback(url.hostname))) return null
  if (!url.pathname.endsWith('/')) url.pathname += '/'
  return url
}

const isLoopback = (host: string) => host === 'localhost' || host === '[::1]' || /^127(\.\d+){3}$/.test(host)

/** What the person chose, or else what the environment or the version itself suggests. */
export function chooseUpdateChannel(version: string, environment: Environment, saved: string | undefined): Channel {
  if (saved === 'latest' || saved === 'beta') return saved
  const named = environment.RIDAVUZ_UPDATE_CHANNEL?.trim().toLowerCase()
  if (named === 'beta') return 'beta'
  if (named === 'stable' || named === 'latest') return 'latest'
  return /-beta\b/i.test(version) ? 'beta' : 'latest'
}
