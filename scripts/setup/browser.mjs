// Asks the desktop shell's own rules which browser there is, so that set-up and program never disagree.
import { statSync } from 'node:fs'
import { fileURLToPath, pathToFileURL } from 'node:url'

const source = fileURLToPath(new URL('../../desktop/system/browserFinder.ts', import.meta.url))
const made = fileURLToPath(new URL('../../.build/setup/browserFinder.mjs', import.meta.url))

/** The browser's path or null. The packages must be there. */
export async function findBrowser() {
  if (!((statSync(made, { throwIfNoEntry: false })?.mtimeMs ?? 0) > statSync(source).mtimeMs)) {
    const { build } = await import('esbuild')
    await build({ entryPoints: [source], outfile: made, format: 'esm', platform: 'node', logLevel: 'warning' })
  }
  return (await import(pathToFileURL(made).href)).findBrowser()
}
