import { homedir } from 'node:os'
import { join, resolve } from 'node:path'

/** Where all Engines of a person keep their store. The host works it out in the same way. */
export function runtimeFolder(environment: Record<string, string | undefined>): string {
  const given = (name: string) => environment[name]?.trim() || null
  const tasks = given('RIDAVUZ_TASKS_DIR')
  const home = given('RIDAVUZ_HOME') ?? join(given('HOME') ?? homedir(), '.ridavuz')
  return resolve(given('RIDAVUZ_RUNTIME_DIR') ?? (tasks ? join(tasks, 'runtime') : join(home, 'tasks', 'runtime')))
}
