import { statSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { homeFolder, namedOwnFolder } from '#engine/workspace/own.ts'

type Environment = Record<string, string | undefined>

/** Where all Engines of a person keep their store. The host works it out by the same rules. */
export function runtimeFolder(environment: Environment): string {
  const named = environment.RIDAVUZ_RUNTIME_DIR ?? environment.BRELLUM_RUNTIME_DIR
  return resolve(named?.trim() ? named : join(tasksFolder(environment), 'runtime'))
}

function tasksFolder(environment: Environment): string {
  const named = [environment.RIDAVUZ_TASKS_DIR, environment.BRELLUM_TASKS_DIR].find((path) => path?.trim())
  if (named) return named
  const own = namedOwnFolder(environment)
  if (own) return join(own, 'tasks')
  const home = homeFolder(environment)
  // Conversations of the program's older name are taken over until there are own ones.
  const [tasks, older] = [join(home, '.ridavuz', 'tasks'), join(home, '.brellum', 'tasks')]
  return !isFolder(tasks) && isFolder(older) ? older : tasks
}

const isFolder = (path: string) => statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false
