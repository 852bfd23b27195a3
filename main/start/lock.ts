/** What the lock in the data folder says: who holds the folder, and whether that can still be true. */
import { existsSync, lstatSync, readFileSync, readlinkSync, unlinkSync } from 'node:fs'
import { join } from 'node:path'
import type { Processes } from '#main/run/processes.ts'
import { runToEnd } from '#main/run/run.ts'

export interface SingletonLockInfo {
  host: string
  pid: number
  /** The link's whole text. */
  target: string
  /** When the link was made, in milliseconds since the epoch. */
  madeAt: number
  /** Where its holder listens. */
  socket: string | null
}

/** 'away': another computer held it last. 'stale': its holder is gone. */
export type LockState = 'none' | 'away' | 'stale' | 'held'

const lockIn = (userData: string) => join(userData, 'SingletonLock')

export function readSingletonLock(userData: string, system = process.platform): SingletonLockInfo | null {
  if (system === 'win32') return null
  try {
    const target = readlinkSync(lockIn(userData))
    const cut = target.lastIndexOf('-')
    const pid = Number(target.slice(cut + 1))
    if (cut < 1 || !Number.isSafeInteger(pid) || pid <= 0) return null
    const madeAt = lstatSync(lockIn(userData)).mtimeMs
    return { host: target.slice(0, cut), pid, target, madeAt, socket: socketIn(userData) }
  } catch {
    return null
  }
}

function socketIn(userData: string) {
  try {
    return readlinkSync(join(userData, 'SingletonSocket'))
  } catch {
    return null
  }
}

export interface LockNeeds {
  /** The name of this computer. */
  hostname: string
  processes: Pick<Processes, 'isProcessAlive'>
  processStartTime(pid: number): Promise<number | null>
}

export async function singletonLockState(lock: SingletonLockInfo | null, needs: LockNeeds): Promise<LockState> {
  if (!lock) return 'none'
  const { host, pid, madeAt, socket } = lock
  if (host !== needs.hostname && (socket === null || !existsSync(socket))) return 'away'
  if (!needs.processes.isProcessAlive(pid)) return 'stale'
  // A process that began after the lock was made only got its holder's old number.
  const began = await needs.processStartTime(pid)
  return began !== null && began > madeAt + 2000 ? 'stale' : 'held'
}

/** Leaves a lock alone that somebody else has made in the meantime. */
export function removeSingletonLock(userData: string, { target }: SingletonLockInfo) {
  try {
    if (readlinkSync(lockIn(userData)) === target) unlinkSync(lockIn(userData))
  } catch {
    // Somebody was faster; who asks for the folder now learns it from the shell.
  }
}

/** In milliseconds since the epoch; null when the system doesn't say. */
export async function processStartTime(pid: number, system = process.platform): Promise<number | null> {
  if (system === 'darwin') {
    const options = { environment: { LC_ALL: 'C' }, limitMs: 2000 }
    const { output } = await runToEnd('/bin/ps', ['-o', 'lstart=', '-p', String(pid)], options)
    return finite(Date.parse(output.trim()))
  }
  if (system !== 'linux') return null
  try {
    const stat = readFileSync(`/proc/${pid}/stat`, 'utf8')
    const ticks = Number(stat.slice(stat.lastIndexOf(')') + 2).split(' ')[19])
    const booted = Number(/^btime (\d+)$/m.exec(readFileSync('/proc/stat', 'utf8'))?.[1])
    return finite(booted * 1000 + ticks * 10)
  } catch {
    return null
  }
}

const finite = (value: number) => (Number.isFinite(value) ? value : null)
