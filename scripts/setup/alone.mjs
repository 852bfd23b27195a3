// Lets one start at a time install or build: two in each other's files leave a broken program.
import { linkSync, mkdirSync, readFileSync, renameSync, rmSync, statSync, utimes, writeFileSync } from 'node:fs'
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

/** Removes the lock of a holder that was killed; its process id may belong to another program by now. */
function clear() {
  let holder = ''
  try {
    holder = readFileSync(lock, 'utf8')
    if (Date.now() - statSync(lock).mtimeMs < 60_000) process.kill(Number(holder), 0)
    else throw new Error('Nobody has touched it for a minute.')
    return false
  } catch (error) {
    if (error.code === 'EPERM') return false
  }
  try {
    renameSync(lock, mine)
    // Somebody else was faster and works already: they get theirs back.
    if (readFileSync(mine, 'utf8') !== holder) linkSync(mine, lock)
    rmSync(mine)
  } catch {
    // Gone already.
  }
  return true
}

/** Does nothing when `isReady`; else waits its turn and, if that is still so, does the work. */
export async function alone(isReady, work) {
  if (isReady()) return
  mkdirSync(folder, { recursive: true })
  for (let said = false; !take(); ) {
    if (clear()) continue
    if (!said) console.log('Another start is installing or building. Waiting for it …')
    said = true
    await new Promise((again) => setTimeout(again, 200))
  }
  const release = () => rmSync(lock, { force: true })
  const alive = setInterval(() => utimes(lock, new Date(), new Date(), () => {}), 5_000)
  process.once('exit', release)
  try {
    if (!isReady()) await work()
  } finally {
    clearInterval(alive)
    process.off('exit', release)
    release()
  }
}
