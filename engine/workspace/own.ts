import { homedir } from 'node:os'
import { isAbsolute, join } from 'node:path'

type Environment = Record<string, string | undefined>

export const homeFolder = (environment: Environment) => environment.HOME || environment.USERPROFILE || homedir()

/**
 * Where this application keeps what belongs to the person and to no folder. Never below the folder that an Engine was
 * started in: what lies there would come with the folder, and bring its own trust along.
 */
export function ownFolder(environment: Environment): string {
  const home = homeFolder(environment)
  const named = environment.RIDAVUZ_HOME?.trim().replace(/^~(?=$|[/\\])/, () => home)
  return named && isAbsolute(named) ? named : join(home, '.ridavuz')
}
