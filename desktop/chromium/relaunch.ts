import { spawn } from 'node:child_process'
import { hostname } from 'node:os'
import { join } from 'node:path'
import type { WayBack } from '#desktop/shell.ts'

/**
 * Looks from a small process of its own until the other has ended; then nobody holds what the program needs. A shell does
 * it, because our own Node can lie inside the file that runs, and is gone with that one's end. Windows has neither.
 */
const wait = 'while kill -0 "$1"; do sleep 0.05; done; shift; exec "$@"'
const waitOnWindows = `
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
  const [program, ...how] =
    process.platform === 'win32' ? [process.execPath, '-e', waitOnWindows, '--'] : ['/bin/sh', '-c', wait, 'sh']
  spawn(program!, [...how, `${before}`, ...command], { detached: true, stdio: 'ignore' }).unref()
}

/**
 * Starts a program that may not work once `pid` has ended, or looks after one that runs already as `pid`. `setsid` makes
 * the program and what it starts one group, which can be ended together.
 *
 * The person may start the application in the moment in which nobody holds its folder. Our own start then leaves again, and
 * theirs is the one that must show a window. The lock on the old program is the system's: only one process at a time looks
 * after a trial, and the next one goes on when that was killed.
 */
const attempt = `
  how=$1 new=$2 old=$3 host=$4 holder=$5 tries=$6 program=$7
  shift 7
  if [ "$how" = start ]; then
    while kill -0 "$new"; do sleep 0.05; done
    setsid "$program" "$@" &
    new=$!
  fi
  exec 9<"$old"
  flock 9

  runs() {
    kill -0 "$new" && return
    other=$(readlink "$holder") && other=\${other#"$host-"} && kill -0 "$other" && new=$other
  }
  while [ -e "$old" ] && [ "$tries" -gt 0 ] && runs; do
    tries=$((tries - 1))
    sleep 0.1
  done
  [ -e "$old" ] || exit 0
  # On a disk that takes nothing any more, it can't be put back.
  [ -w "\${old%/*}" ] || exit 0

  tell() { kill "-$1" -- "-$new" || kill "-$1" "$new"; }
  tell TERM
  tries=150
  while [ "$tries" -gt 0 ] && tell 0; do
    tries=$((tries - 1))
    sleep 0.1
  done
  tell KILL
  mv -f "$old" "$program"
  exec "$program" "$@" 9<&-`

export interface Attempt {
  how: 'start' | 'watch'
  pid: number
  command: string[]
  wayBack: WayBack
  /** The application's. A link in there says which process holds it, as "host-pid". */
  dataFolder: string
}

/** Answers the shell that does it. It leads a group of its own. */
export function tryOut({ how, pid, command, wayBack: { old, limitMs }, dataFolder }: Attempt) {
  const holder = join(dataFolder, 'SingletonLock')
  const words = [how, `${pid}`, old, hostname(), holder, `${Math.ceil(limitMs / 100)}`, ...command]
  const shell = spawn('/bin/sh', ['-c', attempt, 'sh', ...words], { detached: true, stdio: 'ignore' })
  shell.unref()
  return shell
}
