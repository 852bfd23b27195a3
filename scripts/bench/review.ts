/** A large review: how late its first file shows beside git alone, and how its largest scrolls beside the bare editor. */
import { spawnSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { chromium, type Page } from 'playwright'
import { startApplication } from '#tests/helpers/application.ts'
import { makePlace, type Place } from '#tests/helpers/place.ts'
import { windowOf } from '#tests/helpers/window.ts'
import { type Figure, median } from './figure.ts'
import { buildPage } from './inPage.ts'
import { scrollThrough } from './page/watch.ts'
import { pictureAfter } from './picture.ts'

/**
 * Makes a git repository of 300 files, rewrites them all in each round, and times `git diff` by
 * itself, the review reading again, and the review being opened again. The last round leaves its
 * change uncommitted, because the second half needs it: the largest file is then scrolled in the
 * review and in an editor in a separate browser, which gets git's patch of the same file.
 */
const rounds = 7
const scrolls = 3
const files = 300
/** Of 20,000 lines, one file has a quarter. */
const linesOf = (file: number) => (file === 1 ? 5_000 : 50)
/**
 * Three digits keep the names in the order of their numbers: `part-002.ts` comes before
 * `part-010.ts`.
 */
const nameOf = (file: number) => `part-${String(file).padStart(3, '0')}.ts`
const largest = nameOf(1)

/** A folder in which somebody has committed as many files as `change` then writes anew. */
export function makeRepository({ folder, environment }: Place) {
  // The author is given with each command, so a commit needs no git settings in the place. The
  // buffer of 64 MiB leaves room for a whole diff, and a status other than 0 throws with what git
  // has said.
  const git = (...words: string[]) => {
    const who = ['-c', 'user.name=Bench', '-c', 'user.email=bench@example.org']
    const { status, stdout, stderr } = spawnSync('git', [...who, ...words], {
      cwd: folder,
      env: environment,
      encoding: 'utf8',
      maxBuffer: 2 ** 26,
    })
    if (status) throw new Error(stderr)
    return stdout
  }
  // Part of every line written, so that each `change` differs from the one before in all lines.
  let version = 0
  function change() {
    version++
    for (let file = 0; file < files; file++) {
      // Half of the lines go, and as many come.
      const line = (_: unknown, at: number) => `export const part${at} = { file: ${file}, version: ${version} }\n`
      // File 1 gets 2,500 lines and each other file 25. In a diff each counts twice, once gone and
      // once come: 5,000 + 299 × 50 = 19,950 lines.
      writeFileSync(join(folder, nameOf(file)), Array.from({ length: linesOf(file) / 2 }, line).join(''))
    }
  }
  const commit = () => {
    git('add', '.')
    git('commit', '--quiet', '-m', 'All')
  }
  git('init', '--quiet')
  // This first version has to be committed, or the next `change` would have nothing to differ
  // from.
  change()
  commit()
  return { git, change, commit }
}

export async function measureReview(display: string): Promise<Figure[]> {
  const place = makePlace()
  try {
    const { git, change, commit } = makeRepository(place)
    // On a display of its own: the bare editor would cover it.
    const { page, quit } = await startApplication(place)
    await windowOf(page).trust()
    const open = () => page.keyboard.press('Control+Shift+G')
    const firstLine = { selector: '[data-review-editor] .cm-line' }
    await open()
    const readAgain = page.getByRole('button', { name: 'Refresh' })
    const alone: number[] = []
    const read: number[] = []
    const opened: number[] = []
    // The editor comes with the first round.
    for (let round = 0; round <= rounds; round++) {
      change()
      await wait(1_500)
      const began = performance.now()
      // Runs synchronously, so the time includes starting git and taking in its whole output.
      git('diff')
      const took = performance.now() - began
      const shown = await pictureAfter(page, firstLine, () => readAgain.click())
      await page.locator('[data-pane-tab="overview"]').click()
      // The review must be out of sight before the shortcut opens it again, or its old lines would
      // count as the new picture.
      await page.locator('[data-pane="review"]').waitFor({ state: 'hidden' })
      await wait(500)
      const back = await pictureAfter(page, firstLine, open)
      if (round > 0) {
        alone.push(took)
        read.push(shown)
        opened.push(back)
      }
      // Leaves before the commit, so that the working folder still differs for `git('diff',
      // largest)` and for the scrolling below.
      if (round === rounds) break
      commit()
      await readAgain.click()
      // After the commit there is nothing to show. Waiting until the old lines are gone keeps the
      // next round from timing them.
      await page.locator(firstLine.selector).first().waitFor({ state: 'detached' })
    }
    await page.locator(`[data-review-file-path="${largest}"]`).click()
    await page.getByRole('textbox', { name: largest }).waitFor()
    const bareBrowser = await startBareEditor(display, git('diff', largest))
    const ours: number[] = []
    const bare: number[] = []
    for (let time = 0; time <= scrolls; time++) {
      // The bare editor scrolls first and the review after it, never both at once. The first pair
      // is thrown away.
      const took = [await scroll(bareBrowser.page), await scroll(page)] as const
      if (time === 0) continue
      bare.push(took[0])
      ours.push(took[1])
    }
    await bareBrowser.end()
    await quit()
    return [
      { what: 'review: git diff of 20,000 lines alone', value: median(alone), most: null, unit: 'ms' },
      { what: '  … its first file shows later by', value: median(read) - median(alone), most: 300, unit: 'ms' },
      { what: '  … when it is opened again', value: median(opened) - median(alone), most: 300, unit: 'ms' },
      { what: '  99 of 100 frames, scrolled in the bare editor', value: median(bare), most: null, unit: 'ms' },
      { what: '  … in the review, times as long', value: median(ours) / median(bare), most: 1.3, unit: '×' },
    ]
  } finally {
    await place.clear()
  }
}

/** What 99 of 100 frames stay within. */
async function scroll(page: Page): Promise<number> {
  const frames = await page.evaluate(scrollThrough, '.cm-scroller')
  // With 200 frames the index is 198 - 1 = 197, the third slowest, so two frames may be slower.
  // The rounding up keeps the index within the list for any number of frames above zero.
  return frames.toSorted((a, b) => a - b)[Math.ceil(frames.length * 0.99) - 1]!
}

/**
 * Starts a browser with a window on the given display and loads into an empty page the style and
 * script built from `diff.ts`. The caller has to call `end`, which closes the browser.
 */
async function startBareEditor(display: string, patch: string) {
  const { script, style } = await buildPage('diff.ts')
  const env = { ...process.env, DISPLAY: display } as Record<string, string>
  const browser = await chromium.launch({ executablePath: process.env['RIDAVUZ_BROWSER'], headless: false, env })
  const page = await browser.newPage()
  await page.addStyleTag({ content: style })
  await page.addScriptTag({ type: 'module', content: script })
  // The module script sets `show` when it has run, which may be after the tag was added.
  await page.waitForFunction('globalThis.show')
  // This is code in a string: `JSON.stringify` turns name and patch into literals, so that quotes
  // and line breaks in the patch do not end them.
  await page.evaluate(`show(${JSON.stringify(largest)}, ${JSON.stringify(patch)})`)
  return { page, end: () => browser.close() }
}
