/**
 * One instance for each data folder.
 *
 * Each start first says that it is there (a link to a socket that answers while it lives), then looks for others. Of two
 * that start at once, the later to say so sees the earlier, so both can never win, whatever a dead instance left behind.
 * Who finds nobody alive holds the folder, and says so in `SingletonLock` ("host-pid") and `SingletonSocket`.
 */
import { createHash, randomUUID } from 'node:crypto'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readlinkSync,
  realpathSync,
  renameSync,
  rmdirSync,
  rmSync,
  symlinkSync,
  unlinkSync,
} from 'node:fs'
import { hostname, tmpdir, userInfo } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { type Clock, pause, systemClock } from '#core/clock.ts'
import { knock, openDoor, type Start } from './instanceDoor.ts'

export interface InstanceNeeds {
  folder: string
  /** What the holder hears when this start is refused. */
  start: Start
  /** Another start was refused and told us this. */
  heard(start: Start): void
  system?: string
  host?: string
  pid?: number
  clock?: Clock
}

export type Claim = { kind: 'granted'; release(): void } | { kind: 'refused' }

const claimName = 'SingletonClaim.'
const folderName = 'ridavuz-instance-'

export async function claimSingleInstance(needs: InstanceNeeds): Promise<Claim> {
  const { folder, start, heard, clock = systemClock } = needs
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  if ((needs.system ?? process.platform) === 'win32') return claimPipe(pipeFor(folder), start, heard, clock)

  const target = `${needs.host ?? hostname()}-${needs.pid ?? process.pid}`
  const own = mkdtempSync(join(tmpdir(), folderName))
  const socket = join(own, 'socket')
  const claim = `${claimName}${randomUUID()}`
  const door = await openDoor(socket, heard)
  let released = false

  function release() {
    if (released) return
    released = true
    process.off('exit', release)
    removeLink(folder, 'SingletonLock', target)
    removeLink(folder, 'SingletonSocket', socket)
    removeLink(folder, claim, socket)
    door.close()
    rmSync(own, { recursive: true, force: true })
  }
  process.once('exit', release)

  try {
    for (let announced = false; ; ) {
      const { others, dead } = await lookForOthers(folder, socket, start, clock)
      if (others.some((other) => other.says === 'taken')) break
      if (others.length > 0) {
        // Several are just starting: the one with the smallest name goes first, the others only look.
        if (announced && others.some((other) => other.name < claim)) {
          removeLink(folder, claim, socket)
          announced = false
        }
        await pause(clock, 20)
      } else if (!announced) {
        putLink(folder, claim, socket)
        announced = true
      } else {
        if (isHeld(folder, target)) break
        door.hold()
        putLink(folder, 'SingletonSocket', socket)
        putLink(folder, 'SingletonLock', target)
        for (const left of dead) clearAway(folder, left)
        return { kind: 'granted', release }
      }
    }
  } catch (error) {
    release()
    throw error
  }
  release()
  return { kind: 'refused' }
}

interface Other {
  /** The link that leads to it. */
  name: string
  socket: string
}

/** Who else lives and wants this folder or has it, and what the dead have left. */
async function lookForOthers(folder: string, own: string, start: Start, clock: Clock) {
  const found = new Map<string, Other>()
  for (const name of readdirSync(folder)) {
    const socket = name.startsWith(claimName) || name === 'SingletonSocket' ? readLink(folder, name) : null
    if (socket && socket !== own && !found.get(socket)?.name.startsWith(claimName)) found.set(socket, { name, socket })
  }
  const heard = await Promise.all(
    [...found.values()].map(async (other) => ({ ...other, says: await knock(other.socket, start, clock) })),
  )
  return {
    others: heard.filter((other) => other.says !== 'dead'),
    dead: heard.filter((other) => other.says === 'dead'),
  }
}

/** Nobody comes back under the name of a dead one. Its folder goes only if it is one that we make. */
function clearAway(folder: string, { name, socket }: Other) {
  if (name.startsWith(claimName)) removeLink(folder, name, socket)
  const own = dirname(socket)
  if (dirname(own) !== tmpdir() || !basename(own).startsWith(folderName)) return
  try {
    rmSync(socket, { force: true })
    rmdirSync(own)
  } catch {
    // Something else lies there: it stays.
  }
}

/**
 * Whether a lock still counts though nobody answers for it: its holder runs on another computer, or here, where somebody
 * cleaned away its socket. To take such a folder nevertheless, the caller removes the lock first.
 */
function isHeld(folder: string, own: string): boolean {
  const lock = readLink(folder, 'SingletonLock')
  if (!lock || lock === own) return false
  const [, host, number] = /^(.+)-([1-9]\d*)$/.exec(lock) ?? []
  const pid = Number(number)
  if (!host || !Number.isSafeInteger(pid)) return false
  if (host !== own.slice(0, own.lastIndexOf('-'))) return true
  const socket = readLink(folder, 'SingletonSocket')
  // A socket that is there but refuses has lost its process, whoever has that number now.
  if (socket && existsSync(socket)) return false
  try {
    process.kill(pid, 0)
    return true
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}

function readLink(folder: string, name: string): string | null {
  try {
    return readlinkSync(join(folder, name))
  } catch {
    return null
  }
}

/** In one step, so that nobody finds none or half of it. */
function putLink(folder: string, name: string, target: string) {
  const made = join(folder, `.${name}.${randomUUID()}`)
  symlinkSync(target, made)
  renameSync(made, join(folder, name))
}

function removeLink(folder: string, name: string, target: string) {
  try {
    if (readLink(folder, name) === target) unlinkSync(join(folder, name))
  } catch {
    // Somebody was faster.
  }
}

/** Windows frees the name of a pipe when its process ends, so the name alone is the lock. */
export async function claimPipe(
  pipe: string,
  start: Start,
  heard: (start: Start) => void,
  clock: Clock,
): Promise<Claim> {
  for (;;) {
    const door = await openDoor(pipe, heard).catch((error: NodeJS.ErrnoException) => {
      if (error.code === 'EADDRINUSE') return null
      throw error
    })
    if (door) {
      door.hold()
      return { kind: 'granted', release: door.close }
    }
    if ((await knock(pipe, start, clock)) === 'taken') return { kind: 'refused' }
    await pause(clock, 20)
  }
}

function pipeFor(folder: string) {
  const place = `${userInfo().username}\n${realpathSync(folder).toLowerCase()}`
  return `\\\\.\\pipe\\ridavuz-${createHash('sha256').update(place).digest('hex').slice(0, 32)}`
}
