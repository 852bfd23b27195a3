/** What one types in to find something: the palette, and the find bar of a very long conversation. */
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright'
import { startApplication } from '#tests/helpers/application.ts'
import { makePlace } from '#tests/helpers/place.ts'
import { type Figure, median } from './figure.ts'
import { longThread } from './page/longThread.ts'
import { switchTo } from './page/watch.ts'
import { pictureAfter, twoFramesMs } from './picture.ts'
import { startStandIn } from './standIn.ts'

const rounds = 15
const restMs = 300

export async function measureFinding(display: string): Promise<Figure[]> {
  const place = makePlace()
  const threads = [longThread('long', 10_000, place.folder), longThread('short', 16, place.folder)]
  // The lists hold only the `thread` of each conversation, while a path with an id gets the whole
  // object. Any other question is answered with an empty object.
  const engine = await startStandIn((path) => {
    if (path === '/v1/threads' || path === '/v1/threads/summary') return threads.map(({ thread }) => thread)
    return threads.find(({ thread }) => path === `/v1/threads/${thread.id}`) ?? {}
  })
  try {
    const { page, quit } = await startApplication(place, { display, environment: engine.environment })
    await page.getByText('short').first().waitFor()
    await page.evaluate(switchTo, 'short')
    const figures = await measurePalette(page)
    await page.evaluate(switchTo, 'long')
    figures.push(await measureFindBar(page))
    await quit()
    return figures
  } finally {
    engine.end()
    await place.clear()
  }
}

async function measurePalette(page: Page): Promise<Figure[]> {
  await page.evaluate(addPlainParts)
  // The names must match those in the object at the end of the round, by which each time finds its
  // list.
  const times = { plain: [] as number[], palette: [] as number[], field: [] as number[], letter: [] as number[] }
  // It returns a function and presses nothing yet, so that `pictureAfter` decides when the key
  // goes down.
  const press = (key: string) => () => page.keyboard.press(key)
  // A letter brings no element of its own to look for, so this names one that the page has at all
  // times.
  const drawn = { selector: 'body' }
  // They take turns, so that a busy computer slows both. The first round only loads what is needed.
  for (let round = 0; round <= rounds; round++) {
    const plain = await pictureAfter(page, { selector: '[data-plain] button' }, press('F9'))
    // The popover has put the focus into its field, so the letter lands there. That is why this
    // comes before the F9 that takes the popover away.
    const field = await pictureAfter(page, drawn, press('s'))
    await page.keyboard.press('F9')
    await wait(restMs)
    const palette = await pictureAfter(page, { selector: '[data-palette] [role="option"]' }, press('Control+K'))
    await wait(restMs)
    const letter = await pictureAfter(page, drawn, press('s'))
    // With words in it, the first Escape only takes those.
    await page.keyboard.press('Backspace')
    // The palette has to be gone before the next round, or its options would be found before the
    // key is pressed.
    await page.keyboard.press('Escape')
    await page.locator('[data-palette]').waitFor({ state: 'detached' })
    await wait(restMs)
    if (round === 0) continue
    for (const [name, took] of Object.entries({ plain, palette, field, letter })) {
      times[name as keyof typeof times].push(took)
    }
  }
  const plain = median(times.plain)
  // What the palette adds to a letter: medians of 24 ms and 16 ms give 8. It can fall below zero
  // if the plain field was slower.
  const late = median(times.letter) - median(times.field)
  return [
    { what: 'a plain popover with 200 buttons shows after', value: plain, most: null, unit: 'ms' },
    { what: '… the palette, times as late', value: median(times.palette) / plain, most: 3, unit: '×' },
    { what: 'a letter in it, later than in a plain field', value: late, most: twoFramesMs, unit: 'ms' },
  ]
}

/** A key shows and hides a popover with a field and 200 buttons. It is handed over as text. */
function addPlainParts() {
  // As only its text reaches the page, this function may use nothing from the module around it;
  // even the 200 has to stand inside.
  const popover = document.createElement('div')
  popover.popover = 'manual'
  popover.dataset['plain'] = ''
  addEventListener('keydown', ({ key }) => {
    if (key !== 'F9') return
    // Whether it is in the document is the only record of whether it is open, so the same key
    // works both ways.
    if (popover.isConnected) return popover.remove()
    // Built anew at each opening, so that the time to show it includes making the buttons.
    const buttons = Array.from({ length: 200 }, (_, n) => {
      const button = document.createElement('button')
      button.textContent = `Search ${n}`
      return button
    })
    const field = document.createElement('input')
    popover.replaceChildren(field, ...buttons)
    document.body.append(popover)
    // A popover can be shown only once it is in the document, and its field can take the focus
    // only once it is shown.
    popover.showPopover()
    field.focus()
  })
}

async function measureFindBar(page: Page): Promise<Figure> {
  await page.keyboard.press('Control+F')
  const field = page.locator('[data-transcript-find-input]')
  await field.waitFor()
  await wait(2_000)
  const times: number[] = []
  for (const word of ['profile', 'words', 'said']) {
    // Each word starts from an empty field, so its first letter searches for that letter alone.
    await field.fill('')
    for (const letter of word) {
      await wait(restMs)
      const counted = { selector: '[data-transcript-find-count]', words: '/' }
      // The three words give 16 times. For an even count `median` takes the upper of the two in
      // the middle, here the ninth.
      times.push(await pictureAfter(page, counted, () => page.keyboard.press(letter)))
    }
  }
  return { what: 'a letter in the find bar over 10,000 entries', value: median(times), most: 100, unit: 'ms' }
}
