/** Where other programs keep the connectors that they use. */
import { posix, win32 } from 'node:path'
import type { SetupSourceView } from '#core/records/connectors.ts'
import type { Environment } from '#main/run/run.ts'
import type { SetupFormat } from './shapes.ts'
import type { SetupContext } from './values.ts'

export interface SetupPlace extends Pick<SetupSourceView, 'id' | 'app' | 'scope' | 'path'> {
  /** Null for a file that the person chose: it tells itself. */
  format: SetupFormat | null
}

export interface PlacesContext extends SetupContext {
  environment: Environment
}

/**
 * Without a format it is read as 'mcp_servers'.
 */
type Place = [id: string, app: string, path: string, format?: SetupFormat]

/**
 * Gives the places whether or not a file is there. Those of the person come before those of the
 * folder, and this order matters: of two equal paths the first is kept.
 */
export function known({ home, folder, system, environment }: PlacesContext): SetupPlace[] {
  // Chosen by the system asked about, not the one this runs on, so Windows paths can be worked out
  // anywhere.
  const { join } = system === 'win32' ? win32 : posix
  // `||` and not `??`: a variable that is set but empty counts as missing, here and for the others
  // below.
  const roaming = environment.APPDATA || join(home, 'AppData', 'Roaming')
  // macOS takes the second way too, so a program listed under `config` lies in '.config' there and
  // not in the Library folder.
  const config = system === 'win32' ? roaming : environment.XDG_CONFIG_HOME || join(home, '.config')
  // Differs from `config` on macOS alone.
  const support = system === 'darwin' ? join(home, 'Library', 'Application Support') : config
  const isLinux = system !== 'darwin' && system !== 'win32'
  const chatgpt = isLinux ? join(config, 'chatgpt') : join(support, 'ChatGPT')
  const chatgptOwn = system === 'darwin' ? join(support, 'com.openai.chat') : chatgpt
  // Doesn't follow XDG_CONFIG_HOME: with that set to '/etc/ann', the path is still '.config/zed'
  // in the home folder.
  const zed = system === 'win32' ? join(support, 'Zed') : join(home, '.config', 'zed')

  // A program may have several entries, each with an id of its own, as the id and not the app
  // tells sources apart.
  const ofPerson: Place[] = [
    ['antigravity', 'Antigravity', join(home, '.gemini', 'antigravity', 'mcp_config.json')],
    ['antigravity-shared', 'Antigravity', join(home, '.gemini', 'config', 'mcp_config.json')],
    ['claude-code', 'Claude Code', join(home, '.claude.json')],
    ['claude-desktop', 'Claude Desktop', join(support, 'Claude', 'claude_desktop_config.json')],
    ['chatgpt-desktop', 'ChatGPT', join(chatgptOwn, 'mcp_config.json')],
    ['chatgpt-desktop-alt', 'ChatGPT', join(chatgpt, 'claude_desktop_config.json')],
    ['muse', 'Muse', join(home, '.muse', 'mcp.json')],
    ['muse-config', 'Muse', join(home, '.muse', 'config.json')],
    ['cursor', 'Cursor', join(home, '.cursor', 'mcp.json')],
    ['windsurf', 'Windsurf', join(home, '.codeium', 'windsurf', 'mcp_config.json')],
    ['codex', 'Codex', join(environment.CODEX_HOME || join(home, '.codex'), 'config.toml'), 'codex'],
    ['vscode', 'VS Code', join(support, 'Code', 'User', 'mcp.json'), 'vscode'],
    ['opencode', 'OpenCode', join(config, 'opencode', 'opencode.json'), 'opencode'],
    ['opencode-jsonc', 'OpenCode', join(config, 'opencode', 'opencode.jsonc'), 'opencode'],
    ['zed', 'Zed', join(zed, 'settings.json'), 'zed'],
    ['gemini', 'Gemini CLI', join(home, '.gemini', 'settings.json'), 'gemini'],
  ]
  // These paths are relative, and the folder is put in front of them below. With no folder open
  // they are left out.
  const ofFolder: Place[] = [
    ['antigravity-project', 'Antigravity', join('.antigravity', 'mcp_config.json')],
    ['antigravity-cli-project', 'Antigravity', join('.antigravitycli', 'mcp_config.json')],
    ['claude-code-project', 'Claude Code', '.mcp.json'],
    ['muse-project', 'Muse', join('.muse', 'mcp.json')],
    ['cursor-project', 'Cursor', join('.cursor', 'mcp.json')],
    ['vscode-project', 'VS Code', join('.vscode', 'mcp.json'), 'vscode'],
    ['opencode-project', 'OpenCode', 'opencode.json', 'opencode'],
  ]
  const all = [
    ...ofPerson.map((place) => placeOf('user', place)),
    ...(folder === null
      ? []
      : ofFolder.map(([id, app, path, format]) => placeOf('project', [id, app, join(folder, path), format]))),
  ]
  return deduplicatePlaces(all, system)
}

const placeOf = (scope: SetupPlace['scope'], [id, app, path, format = 'mcp_servers']: Place): SetupPlace => ({
  ...{ id, app, scope, path, format },
})

/** Of places that are one file, the first. */
export function deduplicatePlaces(places: readonly SetupPlace[], system: NodeJS.Platform): SetupPlace[] {
  // When the open folder is the home folder, '.cursor/mcp.json' comes up twice. The person's entry
  // came first and stays.
  const seen = new Map<string, SetupPlace>()
  for (const place of places) {
    // Compares paths as they are written and doesn't look at the disk, so a link to the same file
    // isn't noticed here.
    const path = normalizeSetupPath(place.path, system)
    if (!seen.has(path)) seen.set(path, place)
  }
  return [...seen.values()]
}

/** Equal for two ways to write one path. */
export function normalizeSetupPath(path: string, system: NodeJS.Platform): string {
  if (system === 'win32') {
    // 'C:\' is three characters long and keeps its separator, since 'C:' alone means something
    // else. Case is dropped because Windows ignores it in names.
    const whole = win32.normalize(path)
    return (whole.length > 3 ? whole.replace(/\\+$/, '') : whole).toLowerCase()
  }
  const whole = posix.normalize(path.replaceAll('\\', '/'))
  // The root '/' stays as it is, where stripping would leave nothing.
  const plain = whole.length > 1 ? whole.replace(/\/+$/, '') : whole
  // The usual macOS volume ignores case, so two spellings count as one there. On Linux they stay
  // two files.
  return system === 'darwin' ? plain.toLowerCase() : plain
}
