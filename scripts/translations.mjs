// Lists what each language still shows in English, because it is new or has changed, and fails if there is any.
// `npm run translations -- de` lists the texts themselves; `-- begin` comes before a translation.
import { bundled } from './setup/bundle.mjs'
import { packagesReady } from './setup/packages.mjs'
import { run } from './setup/run.mjs'

await packagesReady()
const program = await bundled('scripts/catalogs/list.ts')
process.exit(await run(process.execPath, [program, ...process.argv.slice(2)]))
