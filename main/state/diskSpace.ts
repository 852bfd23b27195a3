/** How much room is left where a folder's files and the application's own lie, in steps of 100 MiB. */
import { statfs } from 'node:fs/promises'
import type { Clock } from '#core/clock.ts'

export interface DiskSpaceNeeds {
  clock: Clock
  /** Drafts and conversations lie here, wherever the folder is. */
  userData: string
  /** Folders that windows show, once each. */
  folders(): Set<string>
  /** Tells every window of a folder. */
  changed(folder: string): void
  statfs?: (path: string) => Promise<{ bavail: number; bsize: number }>
}

const step = 100 * 1024 * 1024
const freshMs = 30_000

export function createDiskSpace({ clock, userData, folders, changed, statfs: look = statfs }: DiskSpaceNeeds) {
  const known = new Map<string, { free: number | null; readAt: number }>()
  let ticking = false

  async function freeOn(path: string) {
    const { bavail, bsize } = await look(path)
    const free = Math.floor((bavail * bsize) / step) * step
    if (!Number.isFinite(free) || free < 0) throw new Error('No size')
    return free
  }

  /** Answers whether there is another value than before. */
  async function readFreeSpace(folder: string | null, { force = false, time = clock.elapsed() } = {}) {
    if (folder === null) return false
    const entry = known.get(folder) ?? { free: null, readAt: Number.NEGATIVE_INFINITY }
    if (!force && time - entry.readAt < freshMs) return false
    entry.readAt = time
    known.set(folder, entry)
    try {
      const free = Math.min(...(await Promise.all([folder, userData].map(freeOn))))
      if (free === entry.free) return false
      entry.free = free
      return true
    } catch {
      return false
    }
  }

  async function refreshDiskSpace(folder: string | null, force = false) {
    if (folder === null) return
    // A window without a folder may have got its first one.
    startDiskSpaceTimer()
    if (await readFreeSpace(folder, { force })) changed(folder)
  }

  function startDiskSpaceTimer() {
    if (ticking) return
    ticking = true
    clock.after(freshMs, tick)
  }

  function tick() {
    const shown = folders()
    ticking = shown.size > 0
    if (!ticking) return
    for (const folder of shown) void refreshDiskSpace(folder)
    clock.after(freshMs, tick)
  }

  return {
    readFreeSpace,
    freeSpaceOf: (folder: string | null) => (folder === null ? null : (known.get(folder)?.free ?? null)),
    refreshDiskSpace,
    startDiskSpaceTimer,
  }
}
