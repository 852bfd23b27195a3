/** Folders of other programs on this computer in which a person may have skills already. */
import { isAbsolute, join } from 'node:path'
import { homeFolder } from '#engine/workspace/own.ts'

export function otherHomes(environment: Record<string, string | undefined>): string[] {
  const home = homeFolder(environment)
  // The variable counts only if it holds an absolute path after trimming. Unset, blank or
  // relative, such as “codex” in CODEX_HOME, it gives way to the usual folder below home.
  const named = (name: string, usual: string) => {
    const path = environment[name]?.trim()
    return path && isAbsolute(path) ? path : join(home, usual)
  }
  const settings =
    process.platform === 'win32' ? named('APPDATA', 'AppData/Roaming') : named('XDG_CONFIG_HOME', '.config')
  // Nothing checks here whether these folders exist.
  return [
    join(home, '.claude'),
    named('CODEX_HOME', '.codex'),
    join(home, '.cursor'),
    join(home, '.gemini'),
    join(home, '.gemini', 'antigravity'),
    join(home, '.codeium', 'windsurf'),
    join(home, '.muse'),
    join(settings, 'opencode'),
  ]
}
