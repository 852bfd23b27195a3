/*
 * Checks the water's calculations against fixed numbers, and its mask and wash against elements
 * put into a page. The first tests pass in small hand-made values and compare what comes back. The
 * last two need true layout and computed styles, and they remove their elements when they finish,
 * so that nothing is left for the next test to measure.
 */
import '#core/look/index.css'
import { expect, onTestFinished, test } from 'vitest'
import { moodOf, moodOfRow } from './atmosphere.ts'
import { DARK_WATER_PALETTE, lightShaftIntensity, samplePalette } from './light.ts'
import { buildOceanMask, changesWater } from './mask.ts'
import { createWater } from './water.ts'

test('colours are mixed as the eye sees them, and light falls from above', () => {
  expect(samplePalette(DARK_WATER_PALETTE, 0.5)).toEqual([11, 84, 111])
  const [red, green, blue] = samplePalette(DARK_WATER_PALETTE, 0.75)
  // The mixed channels are fractions, so they are compared as text with two decimals.
  expect([red.toFixed(2), green.toFixed(2), blue.toFixed(2)]).toEqual(['20.86', '151.72', '174.19'])
  expect(lightShaftIntensity(0.81, 0)).toBeGreaterThan(2 * lightShaftIntensity(0.81, 0.8))
})

// Several rows carry competing signals, to pin their order: a need or an approval beats a running
// turn and a failure, and a running turn beats a failure. A starting agent makes a group of it, a
// ready one doesn't.
test.each([
  ['attention', { needsYou: {}, activeTurnId: 'turn' }],
  ['attention', { approvals: [{}], outcome: { kind: 'failed' } }],
  ['group', { activeTurnId: 'turn', agents: [{ state: 'done' }, { state: 'starting' }] }],
  ['working', { activeTurnId: 'turn', agents: [{ state: 'ready' }], outcome: { kind: 'failed' } }],
  ['failed', { outcome: { kind: 'failed' } }],
  ['quiet', { outcome: { kind: 'ready' } }],
])('the water tells "%s" of %o', (mood, { activeTurnId = null, ...view }: Record<string, unknown>) => {
  // A row names just what differs from a quiet conversation. The turn's id goes into the state,
  // the rest into the view.
  const conversation = {
    view: { needsYou: null, approvals: [], agents: [], outcome: null, ...view },
    state: { activeTurnId },
  }
  expect(moodOf(conversation as never)).toBe(mood)
})

test('of a conversation that nobody has read yet, the list knows enough', () => {
  const row = (state: string, more = {}) => moodOfRow({ row: { state }, needId: null, ended: null, ...more } as never)
  expect([row('running'), row('running', { needId: 'a' }), row('resting', { ended: { failed: true } })]).toEqual([
    'working',
    'attention',
    'failed',
  ])
  expect(moodOfRow(undefined)).toBe('quiet')
})

test('words and panels are closed, conversations are haze, and what is hidden is neither', () => {
  const page = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => page.remove())
  page.style.cssText = 'position: fixed; inset: 0; font: 16px/20px monospace'
  const at = (left: number, top: number) => `style="position: absolute; left: ${left}px; top: ${top}px`
  page.innerHTML = `<p ${at(40, 200)}">Words</p>
    <p ${at(200, 200)}; visibility: hidden">Words</p>
    <button ${at(40, 300)}; width: 60px; height: 20px"></button>
    <main data-conversation="a" ${at(0, 400)}; width: 300px; height: 100px">
      <section data-ocean-channel ${at(100, 0)}; width: 200px; height: 100px"><div ${at(80, 0)}; width: 60px"></div></section>
    </main>`
  const { data, cols, cell, channel } = buildOceanMask(page, 300, 500)
  const kind = (x: number, y: number) => data[Math.floor(y / cell) * cols + Math.floor(x / cell)]
  // All points lie below the 136 pixels of the net, where chance would decide. Words begin at 40,
  // so 34 is still in their 8 pixels of air. The transcript's column runs from 180 to 240: 200 is
  // closed, 150 stays haze.
  expect([
    kind(50, 210),
    kind(34, 210),
    kind(210, 210),
    kind(70, 310),
    kind(150, 450),
    kind(200, 490),
    kind(150, 350),
  ]).toEqual([...[1, 1, 0, 1, 2, 1, 0]])
  expect(channel).toEqual([100, 400, 200, 100])

  const changes = (selector: string) => changesWater([{ target: page.querySelector(selector)! }])
  // A change counts unless its target lies inside the transcript; main merely contains it.
  expect(['main', '[data-ocean-channel] div', 'p'].map(changes)).toEqual([true, false, true])
})

test('a wash comes in a few steps, or at once where nothing may move, and goes with the water', () => {
  const shell = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => shell.remove())
  shell.dataset['shell'] = ''
  const light = () => getComputedStyle(shell).getPropertyValue('--surface-light')
  const own = light()
  const water = createWater()
  expect(light()).toBe(own)
  water.light('data:,shafts')
  expect(light()).toContain('shafts')
  water.tell('working', false)
  // The first step has to be there as soon as tell returns; with true, the whole wash.
  expect(light()).toContain(' 2.25%')
  water.tell('attention', true)
  expect(light()).toContain(' 100%')
  expect(light()).not.toContain('accent')
  water.end()
  expect(light()).toBe(own)
})
