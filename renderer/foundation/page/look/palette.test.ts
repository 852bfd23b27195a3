/*
 * Follows colours from typed text to the finished style sheet, and has the browser itself as judge
 * where it can. Mixed colours are held against the pixels of a canvas, and the built sheet is
 * parsed by a real CSSStyleSheet, so the tests need an environment that has both. In between,
 * palettes are validated and tried as the settings would do it, with the error codes and the
 * stored form checked. The cases share no state: each builds its palette from the base themes and
 * a few changed colours.
 */
import { describe, expect, it } from 'vitest'
import { APPEARANCE_DEFAULTS, type AppearancePrefs } from '#renderer/foundation/kept/appearance.ts'
import { buttonColors, contrastRatio, mixOklab, normalizeHex, withAlpha } from './colours.ts'
import { BASE_PALETTES, themeTokens, tryPaletteColor, validatePalette } from './palette.ts'
import { buildAppearanceCss, TYPE_SCALE } from './styleSheet.ts'

/**
 * A kept palette in full. Fields left null stand for the theme's own colours.
 */
const palette = (colours: object) => ({ preset: null, background: null, foreground: null, accent: null, ...colours })

describe('a colour', () => {
  it.each([
    [' #AbC ', '#aabbcc'],
    ['05070B', '#05070b'],
    ['#05070g', null],
    ['##fff', null],
    ['', null],
  ])('written %j is %j', (text, hex) => expect(normalizeHex(text)).toBe(hex))

  it('is mixed as the browser does', () => {
    const canvas = new OffscreenCanvas(1, 1).getContext('2d')!
    // The first weight belongs to the first colour, as the percentage does in `color-mix`. One
    // step of difference in a channel is allowed, since the two may round differently.
    for (const [one, two, weight] of [
      ['#05070b', '#edf1f7', 0.93],
      ['#ff0000', '#0000ff', 0.5],
      ['#94beff', '#7b4b06', 0.2],
    ] as const) {
      canvas.fillStyle = `color-mix(in oklab, ${one} ${weight * 100}%, ${two})`
      canvas.fillRect(0, 0, 1, 1)
      const seen = [...canvas.getImageData(0, 0, 1, 1).data.slice(0, 3)]
      const own = mixOklab(one, two, weight)
        .match(/\w\w/g)!
        .map((digits) => Number.parseInt(digits, 16))
      for (const [at, channel] of own.entries()) expect(Math.abs(channel - seen[at]!)).toBeLessThanOrEqual(1)
    }
    // Where either side is no colour the first text comes back untouched, even if it is itself the
    // one that can't be read. The weight of 2 plays no part there.
    expect([mixOklab('#123456', 'none', 0.5), mixOklab('none', '#123456', 2)]).toEqual(['#123456', 'none'])
  })

  it('stands out as WCAG says', () => {
    expect(contrastRatio('#fff', '#000')).toBeCloseTo(21)
    expect(contrastRatio('#767676', '#ffffff')).toBeCloseTo(4.54, 2)
    // What is no colour has luminance 0, as black has, so the ratio is 0.05 / 0.05 = 1.
    expect([contrastRatio('none', '#000000'), withAlpha('none', 0.5)]).toEqual([1, 'rgb(0 0 0 / 0.5)'])
  })

  // The light accent already carries white words at 4.5 and stays as it is. The dark one is too
  // bright and gets darkened; the upper limit of 4.9 shows that the search stops soon after 4.7
  // and doesn't run on toward black.
  it('of a button is the accent, or the accent as dark as white words need it', () => {
    expect(buttonColors(BASE_PALETTES.light.accent).button).toBe(BASE_PALETTES.light.accent)
    const { button } = buttonColors(BASE_PALETTES.dark.accent)
    expect(contrastRatio('#ffffff', button)).toBeGreaterThanOrEqual(4.7)
    expect(contrastRatio('#ffffff', button)).toBeLessThan(4.9)
  })
})

describe('a palette', () => {
  it.each(['dark', 'light'] as const)('of the %s theme can be read, and gives about what the design has', (mode) => {
    const { valid, errors, tokens } = validatePalette(mode, null)
    expect([valid, errors]).toEqual([true, []])
    const design = {
      dark: { '--muted': '#b2bfcd', '--line': '#263040' },
      light: { '--muted': '#45515f', '--line': '#d5dde8' },
    }
    // The ratio serves as a measure of distance here: 1 would be equal luminance, so below 1.35
    // means close to the design without being bound to its exact digits.
    for (const [token, colour] of Object.entries(design[mode])) {
      expect(contrastRatio(tokens![token as '--muted']!, colour), token).toBeLessThan(1.35)
    }
    expect(tokens!['--selection']).toBe(`${BASE_PALETTES[mode].accent}47`)
  })

  it('that can’t be read is refused with the reason', () => {
    // Text in the colour of its ground gives a ratio of 1. It is the first error because text is
    // the first to be checked.
    const same = validatePalette('dark', { foreground: BASE_PALETTES.dark.background })
    expect(same.errors[0]).toMatchObject({ code: 'text_contrast', ratio: 1, required: 4.5, vars: { ratio: 1 } })
    expect([same.valid, same.tokens]).toEqual([false, null])
    expect(validatePalette('dark', { accent: '#12345' })).toMatchObject({
      errors: [{ code: 'invalid_hex' }],
      ratios: null,
    })
    // White on #808080 reaches only about 3.95, so no state colour can get to 4.5 by moving toward
    // white. That error is added after the others, hence `at(-1)`.
    const grey = validatePalette('dark', { background: '#808080', foreground: '#ffffff', accent: '#ffffff' })
    expect(grey.errors.at(-1)).toMatchObject({ code: 'status_contrast', required: 4.5 })
  })

  it('that only the colours of states don’t fit is taken, with a word about them', () => {
    // On #4a4f57 the danger colour as it stands has only about 4.3. Moved toward the white text it
    // gets past 4.5, so the palette is accepted with a warning.
    const bright = { ...BASE_PALETTES.dark, foreground: '#ffffff', accent: '#ffffff' }
    const tried = tryPaletteColor('dark', bright, 'background', '#4a4f57')
    expect(tried).toMatchObject({ accepted: true, warning: { messageKey: 'settings.appearance.warn.status_adjusted' } })
  })

  it('keeps only what differs from the theme', () => {
    const tried = tryPaletteColor('light', BASE_PALETTES.light, 'accent', 'A00')
    expect(tried).toMatchObject({ accepted: true, palette: palette({ accent: '#aa0000' }), warning: null })
    // A blank value means the theme's own colour. With that nothing differs any more, and there is
    // no palette to keep.
    const back = tryPaletteColor('light', { ...BASE_PALETTES.light, accent: '#aa0000' }, 'accent', ' ')
    expect(back).toMatchObject({ accepted: true, palette: undefined, colours: BASE_PALETTES.light })
    expect(tryPaletteColor('light', BASE_PALETTES.light, 'accent', '#ffff00')).toMatchObject({
      accepted: false,
      colours: { accent: '#ffff00' },
      error: { code: 'accent_contrast' },
    })
  })
})

describe('the style sheet', () => {
  const css = (prefs: Partial<AppearancePrefs>, mode: 'dark' | 'light' = 'dark') =>
    buildAppearanceCss({ ...APPEARANCE_DEFAULTS, ...prefs }, mode)

  it('is empty when everything is as usual', () => {
    // The accent differs from that of the dark theme in its capitals alone, which doesn't make it
    // a palette of one's own.
    expect([css({}), css({ custom: { dark: palette({ accent: '#94BEFF' }) } })]).toEqual(['', ''])
  })

  it('scales all type', () => {
    const lines = css({ fontSize: 16, font: 'system' }).split('\n')
    expect(lines.slice(0, 3)).toEqual([
      ':root {',
      '  --font-family: system-ui, -apple-system, BlinkMacSystemFont, "Segoe UI";',
      '  --font-body-size: 16px;',
    ])
    // 11.5 * 16 / 14 = 13.142…, rounded to two places. The three further lines counted below are
    // the selector, the font family and the closing brace.
    expect(lines).toContain('  --font-caption-size: 13.14px;')
    expect(lines).toHaveLength(Object.keys(TYPE_SCALE).length + 3)
  })

  it('has the person’s colours for their own theme, if these can be read', () => {
    // The dark foreground equals the dark background, so that palette is left out of the sheet.
    // The light one is not touched by this.
    const custom = { light: palette({ accent: '#a00' }), dark: palette({ foreground: '#05070b' }) }
    expect(css({ custom })).toBe('')
    expect(css({ custom }, 'light')).toMatch(
      /^html\[data-theme="light"\] \{\n {2}--outside: #[\s\S]*\n {2}--accent: #aa0000;/,
    )
  })

  it('is one that the browser understands', () => {
    const custom = { dark: palette({ background: '#101418' }) }
    const sheet = new CSSStyleSheet()
    sheet.replaceSync(css({ custom, fontSize: 12, contrast: 'strong', sessionWidth: 'wide' }))
    // The order counts too: theme and strong contrast set some of the same tokens with equally
    // specific selectors, so the later one wins.
    expect([...sheet.cssRules].map((rule) => (rule as CSSStyleRule).selectorText)).toEqual([
      ':root',
      'html[data-theme="dark"]',
      'html[data-contrast="strong"]',
      'html[data-session-width="wide"]',
    ])
    for (const [token, value] of Object.entries(themeTokens(BASE_PALETTES.dark))) {
      // A gradient is an image, which `color` would refuse, so such tokens are tried as a
      // background.
      expect(CSS.supports(value.includes('gradient') ? 'background' : 'color', value), token).toBe(true)
    }
  })
})
