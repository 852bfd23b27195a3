/** Why the browser ended or didn't start, from what it said, and what a person can do about it. */
import { accessSync, constants, existsSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { GoneReason, StartOutcome } from '#desktop/shell.ts'
import type { Exit } from './process.ts'

type Failure = Extract<StartOutcome, { kind: 'failed' }>

export const noBrowser = (browser: string, detail = ''): Failure => ({
  kind: 'failed',
  reason: 'no_browser',
  message: `The browser "${browser}" can't be started${detail && ` (${detail})`}. Install Chromium, or name a browser of its family in RIDAVUZ_BROWSER.`,
})

export const noDisplay: Failure = {
  kind: 'failed',
  reason: 'no_display',
  message: 'There is no display to open a window on. Start Ridavuz in a graphical session, or set DISPLAY.',
}

const refusedControl: Failure = {
  kind: 'failed',
  reason: 'refused_control',
  message:
    'The browser runs but takes no orders. A policy of this computer may forbid it, or this release has a fault: name another browser in RIDAVUZ_BROWSER.',
}

const profileInUse: Failure = {
  kind: 'failed',
  reason: 'profile_in_use',
  message: "Another browser uses Ridavuz's data folder. Quit the other Ridavuz first, or end its browser.",
}

const signs: [sign: RegExp, failure: Failure][] = [
  [
    /no usable sandbox|setuid sandbox|suid sandbox|namespace sandbox|credentials\.cc|zygote_host_impl_linux/i,
    {
      kind: 'failed',
      reason: 'sandbox_blocked',
      message:
        "The browser can't build its sandbox, because this system forbids user namespaces. Allow them (sysctl kernel.apparmor_restrict_unprivileged_userns=0, or kernel.unprivileged_userns_clone=1), or install the browser's setuid sandbox.",
    },
  ],
  [
    /missing x server|cannot open display|\$DISPLAY|failed to connect to wayland|platform failed to initialize/i,
    noDisplay,
  ],
  [/existing browser session|profile appears to be in use|processsingleton|process_singleton/i, profileInUse],
]

/** The browser ended before it could be used. */
export function startFailure(exit: Exit, words: string): Failure {
  for (const [sign, failure] of signs) if (sign.test(words)) return failure
  // It found another one on the same folder, gave it its orders, and was content.
  if (exit.code === 0) return profileInUse
  const last = words.trim().split('\n').slice(-3).join('\n')
  return {
    kind: 'failed',
    reason: 'died',
    message: `The browser ended while starting (${exit.signal ?? `code ${exit.code}`}).${last && `\n${last}`}`,
  }
}

/** It runs, but didn't answer, or refused what the shell needs. Without room for its files it does just that. */
export function controlFailure(folder: string, detail: string): Failure {
  const path = join(folder, 'room')
  try {
    writeFileSync(path, Buffer.alloc(1_048_576))
  } catch (error) {
    return folderFailure(folder, error)
  } finally {
    rmSync(path, { force: true })
  }
  return { ...refusedControl, message: `${refusedControl.message} (${detail})` }
}

/** Something could not be written to the browser's folder. */
export function folderFailure(folder: string, error: unknown): Failure {
  const code = codeOf(folder, error)
  const failure = (reason: Failure['reason'], message: string): Failure => ({ kind: 'failed', reason, message })
  if (code === 'ENOSPC' || code === 'EDQUOT') {
    const what = `The disk is full: there is no room for the files of Ridavuz in ${folder}.`
    return failure('disk_full', `${what} Free some space, then start it again.`)
  }
  if (code === 'EROFS') {
    const what = `The disk can only be read, so Ridavuz can't write to its own folder ${folder}.`
    return failure('read_only', `${what} Make the disk writable, then start it again.`)
  }
  const what = `Ridavuz can't write to its own folder ${folder} (${code}).`
  return failure('not_writable', `${what} Make it writable, then start it again.`)
}

function codeOf(folder: string, error: unknown): string {
  const { code = String(error) } = error as NodeJS.ErrnoException
  if (code !== 'ENOENT') return code
  // Where a folder can't be made, Node says that there is none. The nearest one above tells more.
  let there = folder
  while (!existsSync(there)) there = dirname(there)
  try {
    accessSync(there, constants.W_OK)
    return code
  } catch (error) {
    return (error as NodeJS.ErrnoException).code ?? code
  }
}

export function goneReason(exit: Exit, words: string): GoneReason {
  if (/x connection error|lost connection to (the )?(x|wayland)|x11.*(broken|fatal)|fatal io error/i.test(words))
    return 'display_gone'
  return exit.code === 0 ? 'closed_from_outside' : 'crashed'
}

export interface HelperLoss {
  name: string
  reason: string
  exitCode: number | null
}

/** The browser starts lost helpers anew and says so only in what it writes. */
export function helperLosses(words: string): HelperLoss[] {
  const gpu = [...words.matchAll(/GPU process exited unexpectedly: exit_code=(-?\d+)/g)]
  const network = [...words.matchAll(/Network service crashed/g)]
  return [
    ...gpu.map(([, code]) => ({ name: 'gpu', reason: 'exited unexpectedly', exitCode: Number(code) })),
    ...network.map(() => ({ name: 'network', reason: 'crashed', exitCode: null })),
  ]
}
