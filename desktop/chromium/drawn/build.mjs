// Builds the documents that the shell shows in windows of its own, and the layer that it draws over pages.
import { copyFileSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'

const page = fileURLToPath(new URL('page', import.meta.url))

/** `?inline` tells the types that a style sheet is imported as text. To the bundler the file has its plain name. */
const plainInline = {
  name: 'plain-inline',
  setup: ({ onResolve, resolve }) =>
    onResolve({ filter: /\?inline$/ }, ({ path, ...from }) => resolve(path.replace('?inline', ''), from)),
}

/** Into `folder`, from where the documents load everything that they need. */
export async function buildDrawn(folder) {
  // Loaded late: on a fresh clone the packages come first.
  const { build } = await import('esbuild')
  const shared = {
    absWorkingDir: page,
    bundle: true,
    minify: true,
    platform: 'browser',
    format: 'iife',
    target: 'chrome120',
    logLevel: 'warning',
  }
  mkdirSync(folder, { recursive: true })
  await Promise.all([
    build({
      ...shared,
      entryPoints: ['message.ts', 'message.css', 'chooser.ts', 'chooser.css'],
      outdir: folder,
      // The fonts lie beside the documents, once, whoever of them uses them.
      loader: { '.woff2': 'file' },
      assetNames: 'fonts/[name]',
    }),
    // Its style sheets travel inside the script: a page's own policy lets no others in.
    build({
      ...shared,
      entryPoints: ['layer.ts'],
      outdir: folder,
      globalName: 'layer',
      loader: { '.css': 'text' },
      plugins: [plainInline],
    }),
  ])
  for (const document of ['message.html', 'chooser.html']) copyFileSync(join(page, document), join(folder, document))
}
