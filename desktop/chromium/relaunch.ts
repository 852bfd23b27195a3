import { spawn } from 'node:child_process'
import type { WayBack } from '#desktop/shell.ts'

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

/**
 * The same for a program that may not work. A shell does it, because our own Node can lie inside the file that is being
 * replaced, and is gone with it. `setsid` makes the program and what it starts one group, which can be ended together.
 */
const attempt = `
  before=$1 old=$2 tries=$3 program=$4
  shift 4
  while kill -0 "$before"; do sleep 0.05; done
  setsid "$program" "$@" &
  new=$!
  while [ -e "$old" ] && [ "$tries" -gt 0 ] && kill -0 "$new"; do
    tries=$((tries - 1))
    sleep 0.1
  done
  [ -e "$old" ] || exit 0
  kill -TERM -- "-$new"
  tries=150
  while [ "$tries" -gt 0 ] && kill -0 -- "-$new"; do
    tries=$((tries - 1))
    sleep 0.1
  done
  kill -KILL -- "-$new"
  mv -f "$old" "$program"
  exec "$program" "$@"`

export function tryAfter(before: number, command: string[], { old, limitMs }: WayBack) {
  const words = [`${before}`, old, `${Math.ceil(limitMs / 100)}`, ...command]
  spawn('/bin/sh', ['-c', attempt, 'sh', ...words], { detached: true, stdio: 'ignore' }).unref()
}
