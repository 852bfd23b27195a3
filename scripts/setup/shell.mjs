// Builds what the desktop shell gives its browser: the first script of every page, the helper extension, and what the
// shell draws itself. Tests of the shell build it into a folder of their own.
import { copyFileSync, cpSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { buildDrawn } from '../../desktop/chromium/drawn/build.mjs'

const root = fileURLToPath(new URL('../..', import.meta.url))

export async function buildShell(folder) {
  const { build } = await import('esbuild')
  const page = {
    bundle: true,
    platform: 'browser',
    format: 'iife',
    target: 'chrome120',
    logLevel: 'warning',
    absWorkingDir: root,
  }
  mkdirSync(folder, { recursive: true })
  const extension = join(folder, 'extension')
  cpSync(join(root, 'desktop/chromium/extension'), extension, { recursive: true })
  for (const name of ['clipboard.html', 'clipboard.js']) {
    copyFileSync(join(root, 'desktop/chromium/services', name), join(extension, name))
  }
  await Promise.all([
    buildDrawn(folder),
    build({
      ...page,
      entryPoints: ['desktop/chromium/page/first.ts'],
      globalName: 'first',
      minifySyntax: true,
      minifyWhitespace: true,
      outfile: join(folder, 'first.js'),
    }),
  ])
}
