// Installs the packages when they are missing or older than the lock file.
import { readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { alone } from './alone.mjs'
import { run } from './run.mjs'

const root = fileURLToPath(new URL('../..', import.meta.url))

const read = (file) => JSON.parse(readFileSync(`${root}${file}`, 'utf8')).packages

/** npm writes down what it installed, last of all. Packages for other systems are optional and not there. */
function installed() {
  try {
    const there = read('node_modules/.package-lock.json')
    return Object.entries(read('package-lock.json')).every(
      ([path, { version, integrity, optional }]) =>
        path === '' ||
        (there[path] ? there[path].version === version && there[path].integrity === integrity : optional === true),
    )
  } catch {
    return false
  }
}

export function packagesReady() {
  return alone(installed, async () => {
    console.log('Installing the packages …')
    const npm = process.env.npm_execpath
    const install = ['ci', '--include=dev']
    const code = await (npm?.endsWith('npm-cli.js')
      ? run(process.execPath, [npm, ...install], { cwd: root })
      : run('npm', install, { cwd: root, shell: process.platform === 'win32' }))
    if (code === 0) return
    console.error('The packages could not be installed. The lines above say why.')
    process.exit(1)
  })
}
