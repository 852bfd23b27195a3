import { playwright } from '@vitest/browser-playwright'
import { defineConfig } from 'vitest/config'
import { keepModules } from './scripts/setup/keepModules.ts'

/** Rules of the pages that need no page: much quicker without one. */
const plainRules = ['renderer/foundation/{thread,wire}/**/*.test.ts']

const grammars = ['typescript', 'tsx', 'javascript', 'rust', 'python', 'shellscript', 'json', 'toml', 'diff', 'yaml']

const codeModes = 'clike css go rust python ruby shell yaml sql dockerfile xml swift properties'.split(' ')
const editor = [
  ...['state', 'view', 'language', 'commands', 'search', 'merge'].map((name) => `@codemirror/${name}`),
  ...['javascript', 'markdown', 'php', 'html'].map((name) => `@codemirror/lang-${name}`),
  ...codeModes.map((name) => `@codemirror/legacy-modes/mode/${name}`),
  '@lezer/highlight',
]

/** Trials that take minutes and look at what seldom breaks. They run when they are named. */
const longTrials = process.argv.some((word) => word.includes('tests/long')) ? [] : ['tests/long/**']

const everyPicture = ['tests/long/drawings.test.ts', 'tests/stories/whileStreaming.test.ts']

/** How long a test waits for what should come by itself: on a busy machine that takes its time. */
const patience = {
  expect: { poll: { timeout: 15_000 } },
  setupFiles: ['./scripts/setup/patience.ts'],
  testTimeout: 60_000,
  hookTimeout: 60_000,
}

/** Real pointers, processes and clocks: one that fails is tried once more, and the output says so. */
const retry = 1

export default defineConfig({
  test: {
    reporters: ['default', './scripts/setup/summary.mjs'],
    projects: [
      {
        test: {
          name: 'node',
          ...patience,
          retry,
          include: ['{packages,main,engine,platform,scripts}/**/*.test.ts', ...plainRules],
        },
      },
      {
        // Many of these start a browser: more than a few at once only wait for each other.
        test: {
          name: 'shell',
          ...patience,
          retry,
          include: ['desktop/**/*.test.ts'],
          exclude: ['desktop/**/page/**'],
          maxWorkers: 3,
          sequence: { groupOrder: 2 },
        },
      },
      {
        // Whole applications, started and used: last, and only three at once, because each is many processes.
        test: {
          name: 'application',
          ...patience,
          retry,
          include: ['tests/**/*.test.ts'],
          exclude: [...everyPicture, ...longTrials],
          maxWorkers: 3,
          sequence: { groupOrder: 3 },
          testTimeout: 120_000,
        },
      },
      {
        // They look at each picture that the application shows, and want the machine for themselves.
        test: {
          name: 'pictures',
          ...patience,
          retry,
          include: everyPicture,
          exclude: longTrials,
          fileParallelism: false,
          sequence: { groupOrder: 4 },
          testTimeout: 120_000,
        },
      },
      {
        plugins: [keepModules()],
        // Found late, these would make the page reload in the middle of a test.
        optimizeDeps: {
          include: [
            'react',
            'react-dom',
            'react-dom/client',
            'react/jsx-dev-runtime',
            'react/jsx-runtime',
            'lucide-react',
            'zustand',
            'react-resizable-panels',
            '@tanstack/react-virtual',
            'mdast-util-from-markdown',
            'mdast-util-gfm',
            'mdast-util-to-hast',
            'micromark-core-commonmark',
            'micromark-extension-gfm',
            'micromark-util-edit-map',
            'shiki/core',
            'shiki/engine/javascript',
            ...grammars.map((name) => `shiki/langs/${name}.mjs`),
            'zustand/react/shallow',
            'zustand/shallow',
            'zustand/vanilla',
            'zod',
            'axe-core',
            'pdfjs-dist',
            'smol-toml',
            'js-yaml',
            ...['xterm', 'addon-fit', 'addon-search', 'addon-unicode11', 'addon-web-links'].map(
              (name) => `@xterm/${name}`,
            ),
            ...editor,
          ],
        },
        test: {
          name: 'pages',
          ...patience,
          setupFiles: [...patience.setupFiles, './scripts/setup/cleanStorage.ts', './scripts/setup/quickExits.ts'],
          retry,
          // Pointers rest and tooltips wait in them: not beside tests that take the whole processor.
          sequence: { groupOrder: 1 },
          include: ['{bridge,renderer}/**/*.test.{ts,tsx}'],
          exclude: plainRules,
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({ launchOptions: { executablePath: process.env.RIDAVUZ_BROWSER } }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
    ],
  },
})
