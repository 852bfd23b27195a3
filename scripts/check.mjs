// Types, lint with the import rules, and format, side by side.
import { spawn } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import { writeHouse } from '../lint/house.mjs'
import { packagesReady } from './setup/packages.mjs'

// Both checks are started out of node_modules, so the packages must be there first.
await packagesReady()
writeHouse()
const root = fileURLToPath(new URL('..', import.meta.url))
const fix = process.argv.includes('--fix')

const run = (name, args) =>
  new Promise((done) => {
    const child = spawn(process.execPath, [`node_modules/${name}`, ...args], { cwd: root, stdio: 'inherit' })
    // A failed check resolves as well, so the other still runs to its end. A child ended by a
    // signal has no code and counts as 1.
    child.on('exit', (code) => done(code ?? 1))
  })

const codes = await Promise.all([
  run('typescript/bin/tsc', ['-b', '--pretty']),
  run('@biomejs/biome/bin/biome', fix ? ['check', '--write', '.'] : ['ci', '--colors=off', '.']),
])
process.exit(Math.max(...codes))
