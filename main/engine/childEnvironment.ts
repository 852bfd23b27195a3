/** The environment that an Engine starts with, and that terminals get which run its command-line tools. */
import { delimiter, join, resolve } from 'node:path'
import type { Environment } from '#main/run/run.ts'
import { isExecutableFile } from './executable.ts'
import type { EngineNeeds } from './needs.ts'

/** What is meant for the host alone, or would change how any program of the same runtime starts. */
export const ENGINE_ENV_REMOVED = [
  'RIDAVUZ_ENGINE_URL',
  'RIDAVUZ_ENGINE_TOKEN',
  'RIDAVUZ_ENGINE_BIN',
  'RIDAVUZ_REPLAY',
  'RIDAVUZ_BROWSER_TOOLS_TOKEN',
  'RIDAVUZ_BROWSER_OWNER_PUBLIC_KEY',
  'RIDAVUZ_PLATFORM_URL',
  'RIDAVUZ_PLATFORM_ENTRY',
  'RIDAVUZ_USER_DATA',
  'RIDAVUZ_RENDERER_URL',
  'NODE_OPTIONS',
  // With these the host's own memory stays small.
  'MALLOC_ARENA_MAX',
  'MALLOC_MMAP_THRESHOLD_',
  'MALLOC_TRIM_THRESHOLD_',
]

export function engineChildEnv({
  environment,
  build,
  services,
}: Pick<EngineNeeds, 'environment' | 'build' | 'services'>): Environment {
  const result = { ...environment }
  for (const name of ENGINE_ENV_REMOVED) delete result[name]
  const runtime = result.RIDAVUZ_RUNTIME_DIR?.trim()
  if (runtime) result.RIDAVUZ_RUNTIME_DIR = resolve(runtime)
  // Windows writes the name in its own way.
  const pathName = Object.keys(result).find((name) => name.toUpperCase() === 'PATH') ?? 'PATH'
  const folders = () => result[pathName]?.split(delimiter) ?? []
  if (build.resources) {
    // The tools for using other programs bring a script runtime of their own.
    const tools = join(build.resources, 'computer-use', 'bin')
    if (isExecutableFile(join(tools, process.platform === 'win32' ? 'node.exe' : 'node'))) {
      result[pathName] = [tools, ...folders()].join(delimiter)
    }
  }
  if (process.platform === 'darwin') {
    const usual = ['/opt/homebrew/bin', '/usr/local/bin'].filter((folder) => !folders().includes(folder))
    result[pathName] = [...folders(), ...usual].join(delimiter)
  }
  return Object.assign(result, ...services.engineEnvironment.map((more) => more()))
}
