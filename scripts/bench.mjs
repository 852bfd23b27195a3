// Measures how fast the program is and prints the figures, each beside its bound.
import { fileURLToPath } from 'node:url'
import { buildReady } from './setup/build.mjs'
import { packagesReady } from './setup/packages.mjs'
import { run } from './setup/run.mjs'
import { systemReady } from './setup/system.mjs'

const root = fileURLToPath(new URL('..', import.meta.url))
await packagesReady()
const browser = await systemReady(['browser', 'bwrap', 'Xvfb', 'openbox'])
await buildReady()

const { build } = await import('esbuild')
// As deep in the tree as its source, so that what it looks for beside itself is where it was.
const outfile = `${root}.build/bench/all.mjs`
await build({
  absWorkingDir: root,
  entryPoints: ['scripts/bench/all.ts'],
  outfile,
  bundle: true,
  platform: 'node',
  format: 'esm',
  target: 'node20',
  packages: 'external',
  external: ['./scripts/setup/*'],
  logLevel: 'warning',
})
console.log('Measuring takes about two minutes. Let the computer rest meanwhile.')
process.exit(await run(process.execPath, [outfile], { env: { ...process.env, RIDAVUZ_BROWSER: browser } }))
