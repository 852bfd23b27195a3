/**
 * Where there is no sandbox, a program can leave the group in which it was started, and so outlive its command. It is
 * still known by a mark in its environment. Linux shows that, other systems don't.
 */
import { randomUUID } from 'node:crypto'
import { readdir, readFile } from 'node:fs/promises'

export const newMark = () => ({ STARTED_BY_COMMAND: randomUUID() })

export async function endMarked({ STARTED_BY_COMMAND: mark }: ReturnType<typeof newMark>) {
  const isMarked = async (pid: string) =>
    (await readFile(`/proc/${pid}/environ`, 'latin1').catch(() => ''))
      .split('\0')
      .includes(`STARTED_BY_COMMAND=${mark}`)
  // What starts others just now has the next turn.
  for (let found = true, turns = 0; found && turns < 5; turns++) {
    found = false
    for (const pid of await readdir('/proc').catch(() => [])) {
      if (!/^\d+$/.test(pid) || !(await isMarked(pid))) continue
      found = true
      try {
        process.kill(Number(pid), 'SIGKILL')
      } catch {
        // It has ended by itself.
      }
    }
  }
}
