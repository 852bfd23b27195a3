/** A place on the disk that an application, and whatever it starts, has to itself. */
import { chownSync, mkdirSync, mkdtempSync, realpathSync, rmSync } from 'node:fs'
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

/** With `ordinaryUser`, it belongs to somebody without rights, which only root can arrange. */
export function makePlace({ ordinaryUser = false } = {}): Place {
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'ridavuz-')))
  const user = ordinaryUser ? { uid: 65534, gid: 65534 } : {}
  const folder = join(root, 'project')
  const userData = join(root, 'data')
  for (const path of [root, folder, userData, join(root, 'run')]) {
    mkdirSync(path, { recursive: true, mode: 0o700 })
    if (ordinaryUser) chownSync(path, 65534, 65534)
  }
  const environment = {
    PATH: process.env['PATH'] ?? '',
    LANG: 'C.UTF-8',
    HOME: root,
    TMPDIR: join(root, 'run'),
    XDG_RUNTIME_DIR: join(root, 'run'),
    RIDAVUZ_HOME: join(root, '.ridavuz'),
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
