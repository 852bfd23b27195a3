import { spawn } from 'node:child_process'

/** Looks from a small process of its own until the other has ended; then nobody holds what the program needs. */
const wait = `
  const [before, program, ...words] = process.argv.slice(1)
  const look = setInterval(() => {
    try {
      process.kill(Number(before), 0)
    } catch {
      clearInterval(look)
      require('node:child_process').spawn(program, words, { detached: true, stdio: 'ignore' }).unref()
    }
  }, 50)`

/** Starts a program once a process has ended, though it may be the one that asks. */
export function startAfter(before: number, command: string[]) {
  spawn(process.execPath, ['-e', wait, '--', `${before}`, ...command], { detached: true, stdio: 'ignore' }).unref()
}
