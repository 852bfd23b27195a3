// Lets one start at a time install or build: two in each other's files leave a broken program.
import { linkSync, mkdirSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'

const folder = fileURLToPath(new URL('../../.build', import.meta.url))
const lock = `${folder}/setup.lock`
const mine = `${lock}.${process.pid}`

/** Makes the lock with our process id in it, in one step. */
function take() {
  writeFileSync(mine, String(process.pid))
  try {
    linkSync(mine, lock)
    return true
  } catch (error) {
    if (error.code === 'EEXIST') return false
    throw error
  } finally {
    rmSync(mine, { force: true })
  }
}

/** A holder that was killed leaves its lock; its process id may belong to another program by now. */
function held() {
  try {
    if (Date.now() - statSync(lock).mtimeMs > 60_000) return false
    process.kill(Number(readFileSync(lock, 'utf8')), 0)
    return true
  } catch (error) {
    return error.code === 'EPERM'
  }
}

/** Does nothing when `isReady`; else waits its turn and, if that is still so, does the work. */
export async function alone(isReady, work) {
  if (isReady()) return
  mkdirSync(folder, { recursive: true })
  for (let said = false; !take(); ) {
    if (held()) {
      if (!said) console.log('Another start is installing or building. Waiting for it …')
      said = true
      await new Promise((again) => setTimeout(again, 200))
    } else rmSync(lock, { force: true })
  }
  const release = () => rmSync(lock, { force: true })
  const alive = setInterval(() => utimesSync(lock, new Date(), new Date()), 5_000)
  process.once('exit', release)
  try {
    if (!isReady()) await work()
  } finally {
    clearInterval(alive)
    process.off('exit', release)
    release()
  }
}
