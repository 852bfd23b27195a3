// Opens the gallery of components. With `--picture FOLDER` it writes pictures of all of it instead.
import { resolve } from 'node:path'
import { parseArgs } from 'node:util'
import { buildReady } from './setup/build.mjs'
import { bundled } from './setup/bundle.mjs'
import { packagesReady } from './setup/packages.mjs'
import { run } from './setup/run.mjs'
import { systemReady } from './setup/system.mjs'

const { picture } = parseArgs({ options: { picture: { type: 'string' } } }).values

if (picture === undefined) {
  process.env.RIDAVUZ_GALLERY = '1'
  await import('./start.mjs')
} else {
  await packagesReady()
  const browser = await systemReady(['browser', 'bwrap', 'Xvfb', 'openbox'])
  await buildReady()
  const program = await bundled('scripts/gallery/pictures.ts')
  // npm runs us in the project's folder, wherever the person is.
  const folder = resolve(process.env.INIT_CWD ?? '.', picture)
  process.exit(await run(process.execPath, [program, folder], { env: { ...process.env, RIDAVUZ_BROWSER: browser } }))
}
