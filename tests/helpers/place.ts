/** A place on the disk that an application, and whatever it starts, has to itself. */
import {
  chownSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { followProcesses, killIfThere, until } from './processes.ts'

export interface Place {
  root: string
  /** The folder that the person works in. */
  folder: string
  userData: string
  environment: Record<string, string>
  /** Whose it is; empty when it is ours. */
  user: { uid?: number; gid?: number }
  /** Everything that runs here. What hides where it belongs is known once it was seen below its parent. */
  processes(): number[]
  /** Ends what still runs here and removes it all. */
  clear(): Promise<void>
}

/**
 * With `ordinaryUser`, it belongs to somebody without rights, which only root can arrange. The agent that needs no model
 * thinks there, unless it is `fresh`: then nobody does until the person chooses.
 */
export function makePlace({ ordinaryUser = false, fresh = false } = {}): Place {
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'ridavuz-')))
  const user = ordinaryUser ? { uid: 65534, gid: 65534 } : {}
  const folder = join(root, 'project')
  const userData = join(root, 'data')
  const own = join(root, '.ridavuz')
  for (const path of [root, folder, userData, join(root, 'run'), own]) {
    mkdirSync(path, { recursive: true, mode: 0o700 })
    if (ordinaryUser) chownSync(path, 65534, 65534)
  }
  if (!fresh) writeFileSync(join(own, 'config.toml'), 'provider = "ridavuz"\n')
  const environment = {
    PATH: process.env['PATH'] ?? '',
    LANG: 'C.UTF-8',
    HOME: root,
    TMPDIR: join(root, 'run'),
    XDG_RUNTIME_DIR: join(root, 'run'),
    RIDAVUZ_HOME: own,
    RIDAVUZ_USER_DATA: userData,
    ...(process.env['RIDAVUZ_BROWSER'] ? { RIDAVUZ_BROWSER: process.env['RIDAVUZ_BROWSER'] } : {}),
  }
  const processes = followProcesses(root)
  async function clear() {
    await until('everything has ended', () => {
      const left = processes()
      for (const pid of left) killIfThere(pid)
      return left.length === 0
    })
    rmSync(root, { recursive: true, force: true, maxRetries: 5 })
  }
  return { root, folder, userData, environment, user, processes, clear }
}

/** Every file of the place that holds the text. */
export const filesWith = ({ root }: Place, text: string) =>
  readdirSync(root, { recursive: true, encoding: 'utf8' }).filter((name) => {
    const path = join(root, name)
    return statSync(path, { throwIfNoEntry: false })?.isFile() && readFileSync(path, 'latin1').includes(text)
  })
