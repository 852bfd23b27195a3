/** The programs of the platforms that talk to simulated phones. */
import { existsSync } from 'node:fs'
import { isAbsolute, join } from 'node:path'
import type { Clock } from '#core/clock.ts'
import { type Environment, startProgram } from '#main/run/run.ts'

export interface Computer {
  system: NodeJS.Platform
  /** The person's home folder. */
  home: string
  environment: Environment
}

/** Where the tools of Android lie; null without them. */
export function findAdb({ system, home, environment }: Computer, exists = existsSync): string | null {
  const { ANDROID_HOME, ANDROID_SDK_ROOT, LOCALAPPDATA } = environment
  const kits = [
    ...[ANDROID_HOME, ANDROID_SDK_ROOT],
    ...[join(home, 'Library/Android/sdk'), join(home, 'Android/Sdk')],
    LOCALAPPDATA && join(LOCALAPPDATA, 'Android/Sdk'),
  ]
  const name = system === 'win32' ? 'adb.exe' : 'adb'
  const files = kits.flatMap((kit) => (kit && isAbsolute(kit) ? join(kit, 'platform-tools', name) : []))
  return [...files, '/usr/bin/adb'].find((file) => exists(file)) ?? null
}

const largestOutput = 16 * 1024 * 1024
/** Once it has ended, the last of its output is here sooner than that. */
const lastOutputMs = 1000

/** All that it says. Whatever goes wrong fails the call. */
export async function runDeviceTool(
  file: string,
  args: readonly string[],
  { environment, clock, limitMs }: { environment: Environment; clock: Clock; limitMs: number },
): Promise<Buffer> {
  const program = startProgram(file, args, { environment })
  const chunks: Uint8Array[] = []
  let size = 0
  program.onOutput((chunk) => {
    size += chunk.length
    if (size <= largestOutput) chunks.push(chunk)
    else program.kill()
  })
  await new Promise<void>((done) => {
    let cancel = clock.after(limitMs, done)
    // What it has started, a server say, may hold on to its output for ever.
    program.onExit(() => {
      cancel()
      cancel = clock.after(lastOutputMs, done)
    })
    void program.closed.then(() => cancel()).then(done)
  })
  program.kill()
  if (size > largestOutput || program.exit?.code !== 0) throw new Error(`${file} ${args.join(' ')} has failed`)
  return Buffer.concat(chunks)
}
