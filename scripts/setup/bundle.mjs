// Makes a script that is written in TypeScript ready for Node.
import { fileURLToPath } from 'node:url'

const root = fileURLToPath(new URL('../..', import.meta.url))

/** Takes "scripts/FOLDER/NAME.ts", and answers the file to run. */
export async function bundled(script) {
  const { build } = await import('esbuild')
  // As deep in the tree as its source, so that what it looks for beside itself is where it was.
  const outfile = root + script.replace(/^scripts/, '.build').replace(/\.ts$/, '.mjs')
  await build({
    absWorkingDir: root,
    entryPoints: [script],
    outfile,
    bundle: true,
    platform: 'node',
    format: 'esm',
    target: 'node20',
    packages: 'external',
    external: ['./scripts/setup/*'],
    // Pages find their languages so; a script for Node has none but English.
    banner: { js: 'import.meta.glob = () => ({})' },
    logLevel: 'warning',
  })
  return outfile
}
