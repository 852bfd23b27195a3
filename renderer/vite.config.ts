import { readdirSync, readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { defineConfig, normalizePath, type Plugin } from 'vite'
import { changedKeys, readSource } from '../scripts/setup/translated.mjs'
import { writeSections } from './locales/sections.ts'

const root = fileURLToPath(new URL('..', import.meta.url))
const englishFolder = normalizePath(fileURLToPath(new URL('locales/en/', import.meta.url)))

/** Stands in for the catalog's index, which would make all texts in every window. */
const englishInSections: Plugin = {
  name: 'english-in-sections',
  apply: 'build',
  load(id) {
    if (id !== `${englishFolder}index.ts`) return null
    const files = readdirSync(englishFolder).filter((name) => name.endsWith('.json'))
    const texts = Object.assign({}, ...files.map((name) => JSON.parse(readFileSync(englishFolder + name, 'utf8'))))
    return `import { readLate } from '#renderer/locales/sections.ts'
      export const english = readLate(${writeSections(texts)})
      export const outdatedKeys = ${JSON.stringify(changedKeys(readSource(root), texts))}`
  },
}

const pdfFolder = fileURLToPath(new URL('../node_modules/pdfjs-dist/', import.meta.url))

/** What some PDF documents need beside their reader, which fetches it by name: alphabets, fonts, rare kinds of pictures. */
const pdfFiles: Plugin = {
  name: 'pdf-files',
  apply: 'build',
  generateBundle() {
    for (const folder of ['cmaps', 'standard_fonts', 'wasm']) {
      // The page policy allows no WebAssembly.
      const names = readdirSync(pdfFolder + folder).filter((name) => !name.endsWith('.wasm'))
      for (const name of names) {
        const source = readFileSync(`${pdfFolder}${folder}/${name}`)
        this.emitFile({ type: 'asset', fileName: `pdf/${folder}/${name}`, source })
      }
    }
  },
}

/**
 * The window, or by its name a page for foreign frames. Each of those is built by itself: it is there sooner with one script
 * than with the pieces that it would share with the window.
 */
export default defineConfig(({ mode }) => {
  const isWindow = mode === 'production'
  const page = isWindow ? 'index' : mode
  return {
    root: fileURLToPath(new URL('.', import.meta.url)),
    base: '/',
    plugins: isWindow ? [englishInSections, pdfFiles] : [],
    publicDir: isWindow && 'public',
    esbuild: { jsx: 'automatic' },
    build: {
      outDir: fileURLToPath(new URL('../dist/host/renderer', import.meta.url)),
      emptyOutDir: isWindow,
      target: 'chrome120',
      // A small file as "data:" would be refused by the page policy.
      assetsInlineLimit: 0,
      modulePreload: { polyfill: false },
      reportCompressedSize: false,
      chunkSizeWarningLimit: 1500,
      rolldownOptions: {
        input: fileURLToPath(new URL(`${page}.html`, import.meta.url)),
        // A single letter beyond Latin-1 makes every window keep the whole file at two bytes a letter.
        output: { charset: 'ascii' },
        // Words to other tools, which mean nothing here.
        onwarn: (warning, warn) => warning.code === 'MODULE_LEVEL_DIRECTIVE' || warn(warning),
      },
    },
  }
})
