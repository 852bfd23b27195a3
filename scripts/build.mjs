// Builds what changed: the pages with vite, host, Engine and the scripts that pages get first with esbuild.
import { fileURLToPath } from 'node:url'
import { buildReady } from './setup/build.mjs'
import { packagesReady } from './setup/packages.mjs'

await packagesReady()
await buildReady({ always: process.argv.includes('--force') })
if (process.argv.includes('--where')) console.log(fileURLToPath(new URL('../dist', import.meta.url)))
