/** Where Engines keep their conversations. Host and Engine work it out by the same rules. */
import { homedir } from 'node:os'
import { isAbsolute, join, resolve } from 'node:path'
import type { Environment } from '#main/run/run.ts'
import { isMissingFolder, nearestRealPath } from './folders.ts'

/** Null when there is no home folder to put it in. */
export function engineRuntimeDir(folder: string, environment: Environment): string | null {
  const final = (path: string) => nearestRealPath(resolve(folder, path))
  const named = environment.RIDAVUZ_RUNTIME_DIR ?? environment.BRELLUM_RUNTIME_DIR
  if (named?.trim()) return final(named)
  const tasks = tasksFolder(environment)
  return tasks === null ? null : final(join(tasks, 'runtime'))
}

function tasksFolder(environment: Environment): string | null {
  const named = [environment.RIDAVUZ_TASKS_DIR, environment.BRELLUM_TASKS_DIR].find((path) => path?.trim())
  if (named) return named
  const home = environment.HOME || environment.USERPROFILE || homedir()
  const own = environment.RIDAVUZ_HOME?.trim()
  if (own) {
    const whole = home ? own.replace(/^~(?=$|[/\\])/, () => home) : own
    if (isAbsolute(whole)) return join(whole, 'tasks')
  }
  if (!home) return null
  const [tasks, older] = [join(home, '.ridavuz', 'tasks'), join(home, '.brellum', 'tasks')]
  return isMissingFolder(tasks) && !isMissingFolder(older) ? older : tasks
}
