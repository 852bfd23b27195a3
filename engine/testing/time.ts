import { renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

/** Processes that are started with `environment` go by a time of day of the test's own. It can be moved while they run. */
export function createMovableTime(folder: string) {
  const [file, script] = ['ahead', 'time.cjs'].map((name) => join(folder, name)) as [string, string]
  let ahead = 0
  const keep = () => {
    writeFileSync(`${file}-new`, String(ahead))
    renameSync(`${file}-new`, file)
  }
  keep()
  writeFileSync(
    script,
    `const { readFileSync } = require('node:fs')
const Real = Date
let [ahead, readAt] = [0, 0]
function now() {
  const at = Real.now()
  if (at - readAt > 10) [ahead, readAt] = [Number(readFileSync(${JSON.stringify(file)}, 'utf8')), at]
  return at + ahead
}
globalThis.Date = class Date extends Real {
  constructor(...given) {
    super(...(given.length ? given : [now()]))
  }
  static now = now
}
`,
  )
  return {
    environment: { NODE_OPTIONS: `--require=${script}` },
    now: () => Date.now() + ahead,
    set(time: number | string) {
      ahead = new Date(time).getTime() - Date.now()
      keep()
    },
  }
}
