// Measures how fast the program is and prints the figures, each beside its bound.
// `npm run bench -- idle` runs only the measures that have this word in their name.
import { buildReady } from './setup/build.mjs'
import { bundled } from './setup/bundle.mjs'
import { packagesReady } from './setup/packages.mjs'
import { run } from './setup/run.mjs'
import { systemReady } from './setup/system.mjs'

await packagesReady()
const browser = await systemReady(['browser', 'bwrap', 'Xvfb', 'openbox'])
await buildReady()

const outfile = await bundled('scripts/bench/all.ts')
const words = process.argv.slice(2)
console.log(`${words.length ? '' : 'Measuring takes about twenty minutes. '}Let the computer rest meanwhile.`)
const node = ['--experimental-websocket', outfile, ...words]
process.exit(await run(process.execPath, node, { env: { ...process.env, RIDAVUZ_BROWSER: browser } }))
