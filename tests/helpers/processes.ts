/** What runs on this computer, read where Linux keeps it. */
import { readdirSync, readFileSync } from 'node:fs'
import { availableParallelism, loadavg } from 'node:os'

const read = (pid: number, file: string) => {
  try {
    return readFileSync(`/proc/${pid}/${file}`, 'utf8')
  } catch {
    return ''
  }
}

/** Null when it doesn't run. A killed process can keep its number until its parent takes note: it doesn't run either. */
function look(pid: number) {
  const stat = read(pid, 'stat')
  const [state, parent, ...rest] = stat.slice(stat.lastIndexOf(')') + 2).split(' ')
  return stat === '' || state === 'Z' || state === 'X' ? null : { pid, parent: Number(parent), began: rest[17]! }
}

export const isRunning = (pid: number) => look(pid) !== null

/** One that was seen a moment ago may be gone by now, with its parent for example. */
export function killIfThere(pid: number) {
  try {
    process.kill(pid, 'SIGKILL')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ESRCH') throw error
  }
}

/** So long on a machine that has a processor to spare; on a busier one everything waits its turn. */
export const onThisMachine = (ms: number) => ms * Math.max(1, (2 * loadavg()[0]!) / availableParallelism())

/** Its program and arguments, with spaces between them. */
export const commandOf = (pid: number) => read(pid, 'cmdline').replaceAll('\0', ' ')

/** Whether the system holds the process back by a filter for its calls, as a browser's sandbox does. */
export const isFiltered = (pid: number) => /^Seccomp:\s*2$/m.test(read(pid, 'status'))

/**
 * Follows everything that is started with this text in its arguments or environment, and what that starts. A browser's
 * pages hide both: they are known by their parents, and from then on even when those are gone.
 */
export function followProcesses(text: string) {
  let known = new Map<number, string>()
  return () => {
    const all = readdirSync('/proc').flatMap((name) => (Number(name) > 1 ? (look(Number(name)) ?? []) : []))
    const now = new Map<number, string>()
    const isOurs = ({ pid, began }: (typeof all)[number]) =>
      known.get(pid) === began || read(pid, 'cmdline').includes(text) || read(pid, 'environ').includes(text)
    for (const process of all) if (isOurs(process)) now.set(process.pid, process.began)
    for (let before = -1; before !== now.size; ) {
      before = now.size
      for (const { pid, parent, began } of all) if (now.has(parent)) now.set(pid, began)
    }
    known = now
    return [...now.keys()]
  }
}

/** Asks every 50 ms until there is an answer other than null, undefined and false. */
export async function until<T>(what: string, ask: () => T | Promise<T>, ms = 20_000): Promise<NonNullable<T>> {
  for (const end = Date.now() + ms; ; ) {
    const answer = await ask()
    if (answer !== null && answer !== undefined && answer !== false) return answer
    if (Date.now() > end) throw new Error(`Not within ${ms / 1000} s: ${what}`)
    await new Promise((again) => setTimeout(again, 50))
  }
}
