/** How late a plugin's panel is there after the click on its tab, beside an empty sandboxed frame in the same window. */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { startApplication } from '#tests/helpers/application.ts'
import { makePlace, type Place } from '#tests/helpers/place.ts'
import { addPlugin } from '#tests/helpers/plugins.ts'
import { windowOf } from '#tests/helpers/window.ts'
import { type Figure, median } from './figure.ts'
import { pictureAfter } from './picture.ts'

const name = 'few-words'
const rounds = 25
const restMs = 300

/** One that draws a line of words. */
function makePlugin({ root }: Place) {
  const folder = join(root, name)
  mkdirSync(join(folder, 'ui'), { recursive: true })
  writeFileSync(join(folder, 'plugin.json'), JSON.stringify({ name, ui: { 'workpane.panel': 'panel.js' } }))
  writeFileSync(
    join(folder, 'ui', 'panel.js'),
    `__ModuleLoader__.load({ id: '${name}', factory: (require) => ({
      apply: (ctx) => ctx.slots.register({ name: 'workpane.panel' }, () => require('react').createElement('p', {}, 'Here')),
    }) })`,
  )
  return folder
}

export async function measurePluginPanel(display: string): Promise<Figure[]> {
  const place = makePlace()
  try {
    const application = await startApplication(place, { display })
    const { page } = application
    const window = windowOf(page)
    await window.trust()
    const engine = await application.engine()
    await addPlugin(engine, makePlugin(place))
    await window.talk('list')
    await window.reload()
    await page.locator('[data-show-panel]').click()
    await page.evaluate(addEmptyFrames)

    const tab = page.locator(`[data-pane-tab="plugin:${name}"]`)
    /** A panel stays drawn until its plugin is off, and with it the browser's process for such frames. */
    async function turn(on: boolean) {
      await engine.request('POST', `/v1/apps/plugins/${name}/${on ? 'enable' : 'disable'}`, {})
      // A window that comes to the front looks again.
      await page.evaluate(() => dispatchEvent(new Event('focus')))
      await tab.waitFor({ state: on ? 'visible' : 'detached' })
      await wait(restMs)
    }

    const times: Record<'empty' | 'panel', number[]> = { empty: [], panel: [] }
    // They take turns, so that a busy computer slows both. The first round only loads what is needed.
    for (let round = 0; round <= rounds; round++) {
      const empty = await pictureAfter(page, { selector: '[data-empty-frame]' }, () => page.keyboard.press('F9'))
      await page.keyboard.press('F9')
      await wait(restMs)
      const panel = await pictureAfter(page, { selector: '[data-plugin-workpane] [data-drawn]' }, () => tab.click())
      await turn(false)
      await turn(true)
      if (round === 0) continue
      times.empty.push(empty)
      times.panel.push(panel)
    }
    await application.quit()
    const empty = median(times.empty)
    return [
      { what: 'an empty sandboxed frame is there after', value: empty, most: null, unit: 'ms' },
      { what: '… a plugin’s panel, times as late', value: median(times.panel) / empty, most: 2.5, unit: '×' },
    ]
  } finally {
    await place.clear()
  }
}

/** A key shows and removes one. It is handed over as text. */
function addEmptyFrames() {
  let frame: HTMLIFrameElement | null = null
  addEventListener('keydown', ({ key }) => {
    if (key !== 'F9') return
    if (frame) {
      frame.remove()
      frame = null
      return
    }
    const made = document.createElement('iframe')
    made.sandbox.add('allow-scripts')
    made.srcdoc = '<!doctype html><title>Empty</title>'
    made.onload = () => {
      made.dataset['emptyFrame'] = ''
    }
    Object.assign(made.style, { position: 'fixed', inset: '0 auto auto 0', zIndex: '9' })
    document.body.append(made)
    frame = made
  })
}
