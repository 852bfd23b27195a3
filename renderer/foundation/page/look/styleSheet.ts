/** What the person's choices change in the design, as a style sheet that lies over it. */
import { APPEARANCE_DEFAULTS, type AppearancePrefs, type ThemeMode } from '#renderer/foundation/kept/appearance.ts'
import { isCustomPalette, validatePalette } from './palette.ts'

type Declarations = Readonly<Record<string, string>>

/** The sizes of all type at the usual size, in pixels. */
export const TYPE_SCALE = {
  '--font-body-size': 14,
  '--font-code-size': 13,
  '--font-caption-size': 11.5,
  '--font-prose-size': 16,
  '--font-heading-size': 15,
  '--font-title-size': 22,
  '--type-caption-size': 11.5,
  '--type-caption-line': 16,
  '--type-label-size': 12.5,
  '--type-label-line': 18,
  '--type-control-size': 13,
  '--type-control-line': 20,
  '--type-body-size': 14,
  '--type-body-line': 22,
  '--type-reading-size': 15,
  '--type-reading-line': 25,
  '--type-prose-size': 16,
  '--type-prose-line': 27,
  '--type-heading-size': 15,
  '--type-heading-line': 22,
  '--type-subheading-size': 17,
  '--type-subheading-line': 26,
  '--type-title-size': 22,
  '--type-title-line': 28,
  '--type-display-size': 28,
  '--type-display-line': 34,
  '--type-code-size': 13,
  '--type-code-line': 20,
} as const

/**
 * Built from variables, not fixed colours, so it strengthens whatever theme is in force, the
 * person's own included.
 */
const strongContrast: Declarations = {
  '--muted': 'color-mix(in oklab, var(--text) 84%, var(--surface))',
  '--subagent': 'color-mix(in oklab, var(--text) 88%, var(--surface))',
  '--disabled': 'color-mix(in oklab, var(--text) 64%, var(--surface))',
  '--line': 'color-mix(in oklab, var(--border-strong) 72%, var(--surface))',
  '--card-border': 'color-mix(in oklab, var(--border-strong) 52%, transparent)',
  '--sheet-border': 'color-mix(in oklab, var(--border-strong) 52%, transparent)',
  '--glass-border': 'color-mix(in oklab, var(--border-strong) 58%, transparent)',
  '--change-bar-border': 'color-mix(in oklab, var(--border-strong) 52%, transparent)',
  '--workbar-border': 'color-mix(in oklab, var(--border-strong) 52%, transparent)',
  '--subagent-tag-border': 'color-mix(in oklab, var(--accent) 55%, var(--border-strong))',
}

/**
 * The usual width has no entry, since it needs no block; buildAppearanceCss checks for it before
 * looking here.
 */
const widths: Record<Exclude<AppearancePrefs['sessionWidth'], 'default'>, Declarations> = {
  narrow: {
    '--size-reading': 'var(--size-panel-wide)',
    '--size-composer': 'calc(var(--size-panel-wide) + var(--spacing-page))',
  },
  wide: {
    '--size-reading': 'var(--breakpoint-medium)',
    '--size-composer': 'calc(var(--breakpoint-medium) + var(--spacing-page))',
  },
  fill: { '--size-reading': '100%', '--size-composer': '100%' },
}

const block = (selector: string, declarations: Declarations) =>
  [`${selector} {`, ...Object.entries(declarations).map(([name, value]) => `  ${name}: ${value};`), '}'].join('\n')

function type({ font, fontSize }: AppearancePrefs): Declarations {
  // Scales by the chosen size over the usual one and rounds to hundredths: 11.5 at size 16 over 14
  // becomes 13.14px. Line heights are in the table too, so they grow along with the letters.
  const size = (pixels: number) => `${Math.round((pixels * fontSize * 100) / APPEARANCE_DEFAULTS.fontSize) / 100}px`
  const sizes = Object.entries(TYPE_SCALE).map(([token, pixels]) => [token, size(pixels)])
  // Spreading false adds nothing, so usual font and size give an empty object, and the caller
  // leaves out the block.
  return {
    ...(font === 'system' && { '--font-family': 'system-ui, -apple-system, BlinkMacSystemFont, "Segoe UI"' }),
    ...(fontSize !== APPEARANCE_DEFAULTS.fontSize && Object.fromEntries(sizes)),
  }
}

/**
 * The order of the blocks matters. Theme and strong contrast both set tokens such as `--muted`
 * with equally specific selectors, so contrast must come later to win. With nothing changed the
 * result is an empty string.
 */
export function buildAppearanceCss(prefs: AppearancePrefs, mode: ThemeMode): string {
  const { contrast, sessionWidth, custom } = prefs
  const blocks: string[] = []
  const typeChanges = type(prefs)
  if (Object.keys(typeChanges).length > 0) blocks.push(block(':root', typeChanges))
  // Checked again at every build: a kept palette that can't be read has null for tokens and is
  // passed over, which leaves the design's own theme. Asking first whether it is custom spares the
  // reckoning for an unchanged theme.
  const colours = isCustomPalette(mode, custom[mode]) && validatePalette(mode, custom[mode]).tokens
  // Just the palette of the current mode is written. The selector matches because applyAppearance
  // sets `data-theme` to that same mode, and a change of mode builds the sheet anew.
  if (colours) blocks.push(block(`html[data-theme="${mode}"]`, colours))
  if (contrast === 'strong') blocks.push(block('html[data-contrast="strong"]', strongContrast))
  if (sessionWidth !== 'default') {
    blocks.push(block(`html[data-session-width="${sessionWidth}"]`, widths[sessionWidth]))
  }
  return blocks.join('\n')
}
