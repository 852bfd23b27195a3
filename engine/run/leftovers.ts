/**
 * Where there is no sandbox, a program can leave the group in which it was started, and so outlive its command. It is
 * still known by a mark in its environment. Linux shows that, other systems don't.
 */
import { randomUUID } from 'node:crypto'
import { readdir, readFile } from 'node:fs/promises'

export type Mark = Record<typeof name, string>

const name = 'STARTED_BY_COMMAND'
/** What starts others just now has the next turn. */
const turns = 5

export const newMark = (): Mark => ({ [name]: randomUUID() })

/** All that are found end at one moment: nobody is left half way who could have gone on with it. */
export async function endMarked(mark: Mark) {
  const isMarked = async (pid: string) =>
    (await readFile(`/proc/${pid}/environ`, 'latin1').catch(() => '')).split('\0').includes(`${name}=${mark[name]}`)
  for (let turn = 0; turn < turns; turn++) {
    const found: number[] = []
    for (const pid of await readdir('/proc').catch(() => [])) {
      if (/^\d+$/.test(pid) && (await isMarked(pid))) found.push(Number(pid))
    }
    if (!found.length) return
    for (const pid of found) {
      try {
        process.kill(pid, 'SIGKILL')
      } catch {
        // It has ended by itself.
      }
    }
  }
}

/** The same for a shell that is marked itself, and goes on. */
export const endMarkedInShell = (mark: Mark) =>
  `read -r me _ </proc/self/stat; for turn in 1 2 3; do for at in $(grep -lzFx '${name}=${mark[name]}' /proc/[0-9]*/environ); do at=\${at%/environ}; [ "$at" = "/proc/$me" ] || kill -KILL "\${at#/proc/}"; done; done; `
