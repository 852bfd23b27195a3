/** What runs on this computer, read where Linux keeps it. */
import { readdirSync, readFileSync } from 'node:fs'

const read = (pid: number, file: string) => {
  try {
    return readFileSync(`/proc/${pid}/${file}`, 'utf8')
  } catch {
    return ''
  }
}

/** A killed process can keep its number until its parent takes note: that one doesn't run any more. */
export function isRunning(pid: number) {
  const stat = read(pid, 'stat')
  return stat !== '' && !['Z', 'X'].includes(stat.slice(stat.lastIndexOf(')') + 2)[0]!)
}

export const commandOf = (pid: number) => read(pid, 'cmdline').split('\0').filter(Boolean)

/** Whether the system holds the process back by a filter for its calls, as a browser's sandbox does. */
export const isFiltered = (pid: number) => /^Seccomp:\s*2$/m.test(read(pid, 'status'))

/** All running processes that were started with this text in their arguments or their environment. */
export function processesWith(text: string) {
  return readdirSync('/proc')
    .map(Number)
    .filter((pid) => pid > 1 && pid !== process.pid && isRunning(pid))
    .filter((pid) => read(pid, 'cmdline').includes(text) || read(pid, 'environ').includes(text))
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
