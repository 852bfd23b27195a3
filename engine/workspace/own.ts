import { homedir } from 'node:os'
import { isAbsolute, join } from 'node:path'

type Environment = Record<string, string | undefined>

export const homeFolder = (environment: Environment) => environment.HOME || environment.USERPROFILE || homedir()

/** As the environment names it. Never below the folder that an Engine was started in: see `ownFolder`. */
export function namedOwnFolder(environment: Environment): string | null {
  const named = environment.RIDAVUZ_HOME?.trim().replace(/^~(?=$|[/\\])/, () => homeFolder(environment))
  return named && isAbsolute(named) ? named : null
}

/**
 * Where this application keeps what belongs to the person and to no folder. What lies in a folder would come with it, and
 * bring its own trust along.
 */
export const ownFolder = (environment: Environment): string =>
  namedOwnFolder(environment) ?? join(homeFolder(environment), '.ridavuz')
