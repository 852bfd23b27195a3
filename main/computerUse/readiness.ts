/** What this computer has of all that an agent needs to use it, and why it can't where something is missing. */
import { existsSync } from 'node:fs'
import { posix, win32 } from 'node:path'
import type { ComputerUsePermission, ComputerUseState } from '#core/records/computerUse.ts'
import { isExecutableFile } from '#main/engine/executable.ts'
import { type Environment, runToEnd } from '#main/run/run.ts'

export type ComputerUseReadiness = Pick<ComputerUseState, 'platform' | 'available' | 'permissions' | 'checks'>
type Check = ComputerUseState['checks'][number]
type Permission = ComputerUseState['permissions']['accessibility']

export interface ReadinessNeeds {
  system: NodeJS.Platform
  environment: Environment
  /** The folder of what does the work; null where there is none for this system. */
  runtime: string | null
  /** The program that macOS lets look and press; null elsewhere. */
  helper: string | null
  isProgram?(path: string): boolean
  askHelper?: typeof askHelper
}

/**
 * Blank counts as unset, so DISPLAY=" " is no display.
 */
const isSet = (value: string | undefined) => Boolean(value?.trim())

/**
 * Builds the list of checks for one system. The system, environment and program lookup all come in
 * through needs, so the answer for one system can be worked out on another. Only macOS has
 * permissions to ask for; elsewhere both are not-applicable. Whether it is available never depends
 * on node or the other programs looked up here: those show in the checks alone.
 */
export async function checkComputerUseReadiness(needs: ReadinessNeeds): Promise<ComputerUseReadiness> {
  const { system, environment, runtime, helper, isProgram = isExecutableFile } = needs
  const notApplicable = { accessibility: 'not-applicable', screenRecording: 'not-applicable' } as const
  const more = runtime === null ? [] : [joinOn(system)(runtime, 'bin')]
  // One of the names is enough: powershell or pwsh, python3 or gdbus.
  const has = (...names: string[]) =>
    names.some((name) => findExecutableOnPath(name, environment, system, more, isProgram) !== null)
  // What is ready loses its detail; otherwise the given status and detail are kept. Without gdbus
  // and python3, atspi becomes optional with no_inspector, not missing.
  const check = (
    id: string,
    isReady: boolean,
    detail: Check['detail'] = null,
    otherwise: Check['status'] = 'missing',
  ) => (isReady ? ({ id, status: 'ready', detail: null } as const) : { id, status: otherwise, detail })
  // The runtime is listed only when it is missing, so there is no ready entry for it.
  const first = [...(runtime === null ? [check('runtime', false)] : []), check('node', has('node'))]
  switch (system) {
    case 'linux': {
      // There a program sees and reaches only some of the windows, even when DISPLAY is set too.
      const isWayland = isSet(environment.WAYLAND_DISPLAY) || environment.XDG_SESSION_TYPE === 'wayland'
      const hasDisplay = !isWayland && isSet(environment.DISPLAY)
      const why = isWayland ? 'wayland' : 'no_display'
      return {
        ...{ platform: 'linux', available: runtime !== null && hasDisplay, permissions: notApplicable },
        checks: [
          ...first,
          // Screen, mouse and keyboard are all reached through it.
          ...['display', 'input', 'screenshot'].map((id) => check(id, hasDisplay, why)),
          check('atspi', has('python3', 'gdbus'), 'no_inspector', 'optional'),
        ],
      }
    }
    case 'darwin': {
      // The helper is asked only when its file exists. Without it, or without a usable answer,
      // both permissions are unknown, not denied.
      const isThere = helper !== null && existsSync(helper)
      const permissions = isThere ? await readHelperPermissions(helper, needs.askHelper) : null
      return {
        ...{ platform: 'darwin', available: runtime !== null },
        permissions: permissions ?? { accessibility: 'unknown', screenRecording: 'unknown' },
        checks: [...first, check('helper', isThere)],
      }
    }
    case 'win32':
      return {
        ...{ platform: 'win32', available: runtime !== null, permissions: notApplicable },
        checks: [...first, check('powershell', has('powershell', 'pwsh'))],
      }
    // Node isn't looked at here, since nothing could run on such a system anyway.
    default:
      return {
        ...{ platform: 'other', available: false, permissions: notApplicable },
        checks: [check('platform', false)],
      }
  }
}

/**
 * Joins by the rules of the system asked about, not of the one this runs on.
 */
const joinOn = (system: NodeJS.Platform) => (system === 'win32' ? win32 : posix).join

/** Looks where the person's programs lie, in folders of our own, and where the system keeps some that it names nowhere. */
export function findExecutableOnPath(
  name: string,
  environment: Environment,
  system: NodeJS.Platform,
  more: readonly string[] = [],
  isProgram: (path: string) => boolean = isExecutableFile,
): string | null {
  const isWindows = system === 'win32'
  const join = joinOn(system)
  // Names in a plain object are case-sensitive, and Windows often spells this one Path. An empty
  // PATH is taken as it is and adds no folders.
  const path = environment.PATH ?? environment.Path ?? ''
  const root = environment.SystemRoot ?? environment.WINDIR ?? 'C:\\Windows'
  const usual = isWindows
    ? [
        join(root, 'System32', 'WindowsPowerShell', 'v1.0'),
        join(environment.ProgramFiles ?? 'C:\\Program Files', 'nodejs'),
      ]
    : system === 'darwin'
      ? ['/opt/homebrew/bin', '/usr/local/bin']
      : []
  const endings = (environment.PATHEXT ?? '.EXE;.CMD;.BAT').split(';').filter(Boolean)
  // Both spellings are tried, so .EXE;.CMD gives .EXE, .exe, .CMD and .cmd. Other systems get one
  // empty suffix, which every name ends with, so the name is used unchanged.
  const suffixes = isWindows ? new Set(endings.flatMap((ending) => [ending, ending.toLowerCase()])) : ['']
  const hasEnding = (suffix: string) => name.toLowerCase().endsWith(suffix.toLowerCase())
  // The person's PATH comes first, then our own folders, then the usual ones. The set drops
  // repeats and keeps the first place. A folder is tried with every suffix before the next one, so
  // an earlier folder wins whatever its ending.
  for (const folder of new Set([...path.split(isWindows ? ';' : ':').filter(Boolean), ...more, ...usual])) {
    for (const suffix of suffixes) {
      // On Windows node becomes node.EXE, while node.exe stays as it is for .EXE but becomes
      // node.exe.CMD for .CMD.
      const file = join(folder, hasEnding(suffix) ? name : name + suffix)
      if (isProgram(file)) return file
    }
  }
  return null
}

const helperPatience = 3000

/**
 * The whole request travels as a single argument, for example {"tool":"permissions","args":{}},
 * and the answer is whatever the helper prints.
 */
async function askHelper(helper: string, request: object): Promise<string> {
  const options = { environment: process.env, limitMs: helperPatience }
  return (await runToEnd(helper, [JSON.stringify(request)], options)).output
}

/** Null when it doesn't say. */
export async function readHelperPermissions(
  helper: string,
  ask = askHelper,
): Promise<ComputerUseState['permissions'] | null> {
  try {
    const answer = JSON.parse(await ask(helper, { tool: 'permissions', args: {} }))
    // An array is an object to typeof as well. Without this it would pass for an answer in which
    // both permissions are unknown.
    if (typeof answer !== 'object' || answer === null || Array.isArray(answer)) return null
    // Only a real boolean decides. A missing field or the text "true" stays unknown.
    const word = (is: unknown): Permission => (is === true ? 'granted' : is === false ? 'denied' : 'unknown')
    return { accessibility: word(answer.trusted), screenRecording: word(answer.screen_recording) }
  } catch {
    return null
  }
}

const panes = { accessibility: 'Privacy_Accessibility', 'screen-recording': 'Privacy_ScreenCapture' }

/** Only macOS has such a page. What can't be asked or opened shows at the next look. */
export async function openComputerUsePermission(
  target: ComputerUsePermission,
  { system, helper, open }: Pick<ReadinessNeeds, 'system' | 'helper'> & { open(address: string): Promise<unknown> },
) {
  if (system !== 'darwin') return
  if (target === 'screen-recording' && helper !== null) {
    // Awaited, so the page opens after the helper is done. A failure is dropped, and the page
    // opens all the same.
    await askHelper(helper, { tool: 'request_permissions', args: { screen_recording: true } }).catch(() => {})
  }
  await open(`x-apple.systempreferences:com.apple.preference.security?${panes[target]}`).catch(() => {})
}
