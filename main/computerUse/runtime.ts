/** Where the part lies that does the work: a plugin for Engines, and the bridge that it speaks to, which runs in the host. */
import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Build } from '#main/engine/executable.ts'
import type { Environment } from '#main/run/run.ts'

export interface RuntimeNeeds {
  environment: Environment
  build: Build
  system: NodeJS.Platform
}

export const bridgeModule = (runtime: string) => join(runtime, 'src', 'bridge-server.mjs')

export const isComputerUseRuntime = (folder: string) =>
  existsSync(bridgeModule(folder)) && existsSync(join(folder, 'mcp', 'server.mjs'))

/** So far there is one for the X Window System alone. */
export function findComputerUseRuntime({ environment, build, system }: RuntimeNeeds): string | null {
  if (system !== 'linux') return null
  const named = build.packaged ? undefined : environment.RIDAVUZ_CU_RUNTIME_DIR?.trim()
  const places = [named, build.resources && join(build.resources, 'computer-use')]
  return places.find((folder) => folder && isComputerUseRuntime(folder)) || null
}

export function findAccessibilityHelper({ environment, build, system }: RuntimeNeeds, runtime: string | null) {
  if (system !== 'darwin') return null
  const named = build.packaged ? undefined : environment.RIDAVUZ_CU_HELPER_BIN?.trim()
  const places = [named, runtime && join(runtime, 'bin', 'darwin', 'accessibility')]
  return places.find((file) => file && existsSync(file)) || null
}

/** Systems cut the path of a socket off, or refuse it. */
const fits = (path: string) => Buffer.byteLength(path) < 100

export function computerUseSocketPath({ environment, build, system }: RuntimeNeeds, userData: string): string {
  const named = build.packaged ? undefined : environment.RIDAVUZ_CU_APP_SOCKET?.trim()
  if (named && (system === 'win32' || fits(named))) return named
  const mark = createHash('sha256').update(userData).digest('hex').slice(0, 12)
  if (system === 'win32') return `\\\\.\\pipe\\ridavuz-cu-${mark}`
  const own = join(userData, 'computer-use', 'bridge.sock')
  return fits(own) ? own : join(tmpdir(), `vl-dcu-${mark}.sock`)
}
