// Installs the packages when they are missing or older than the lock file.
import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { readFileSync, writeFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'

const root = fileURLToPath(new URL('../..', import.meta.url))
const mark = `${root}node_modules/.ridavuz-packages`

const read = (file) => {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return ''
  }
}

export async function packagesReady() {
  const wanted = createHash('sha256')
    .update(read(`${root}package-lock.json`))
    .update(process.version)
    .digest('hex')
  if (read(mark) === wanted) return
  console.log('Installing the packages …')
  const npm = process.env.npm_execpath
  const args = ['ci', '--include=dev']
  const done = npm
    ? spawnSync(process.execPath, [npm, ...args], { cwd: root, stdio: 'inherit' })
    : spawnSync('npm', args, { cwd: root, stdio: 'inherit', shell: process.platform === 'win32' })
  if (done.status !== 0) {
    console.error('The packages could not be installed. The lines above say why.')
    process.exit(1)
  }
  writeFileSync(mark, wanted)
}
