/** How the emulator looks: in the colours and the type of the page. */
import type { ITheme } from '@xterm/xterm'

/**
 * Each colour here stands in when the page gives no value for its token. Magenta and cyan have no
 * token, so they come from here in any case.
 */
const ANSI_DARK_PALETTE = {
  ...{ foreground: '#edf1f7', cursor: '#94beff', selectionBackground: '#94beff47', background: '#05070b' },
  ...{ black: '#b2bfcd', red: '#f4a8a0', green: '#7fdfc8', yellow: '#f0be82' },
  ...{ blue: '#94beff', magenta: '#d6a8ff', cyan: '#7dd3fc', white: '#edf1f7' },
  ...{ brightBlack: '#828f9e', brightRed: '#ffbcb5', brightGreen: '#9cf0db', brightYellow: '#ffd199' },
  ...{ brightBlue: '#b3d2ff', brightMagenta: '#e6c7ff', brightCyan: '#a5e4ff', brightWhite: '#ffffff' },
}

const ANSI_LIGHT_PALETTE: typeof ANSI_DARK_PALETTE = {
  ...{ foreground: '#162230', cursor: '#1552c6', selectionBackground: '#1552c647', background: '#f4f7fc' },
  ...{ black: '#162230', red: '#a42531', green: '#146857', yellow: '#7b4b06' },
  ...{ blue: '#1552c6', magenta: '#7c2d96', cyan: '#0e647a', white: '#45515f' },
  ...{ brightBlack: '#68727f', brightRed: '#8c1b26', brightGreen: '#0b3f33', brightYellow: '#663c00' },
  ...{ brightBlue: '#0f41a3', brightMagenta: '#64217a', brightCyan: '#0a5063', brightWhite: '#374553' },
}

type Colour = keyof typeof ANSI_DARK_PALETTE

/**
 * Shared by both modes; the two maps below spread it and add their own names.
 */
const tokens: Partial<Record<Colour, string>> = {
  ...{ background: '--surface', foreground: '--text', cursor: '--accent', selectionBackground: '--selection' },
  ...{ red: '--danger', green: '--live', yellow: '--attention', blue: '--accent' },
}

/** Black and white are what can be read on the ground. */
const darkTokens: typeof tokens = { ...tokens, black: '--muted', white: '--text', brightBlack: '--disabled' }
/**
 * Black and white trade tokens compared with the dark map, since the ground is light here.
 */
const lightTokens: typeof tokens = {
  ...{ ...tokens, black: '--text', white: '--muted', brightBlack: '--disabled' },
  ...{ brightGreen: '--live-peak', brightWhite: '--subagent' },
}

/**
 * Just the one method is needed, so a plain object with it will do in place of a computed style.
 */
type Tokens = Pick<CSSStyleDeclaration, 'getPropertyValue'>

export function themeForMode(style: Tokens, mode: 'light' | 'dark'): ITheme {
  const [palette, named] = mode === 'light' ? [ANSI_LIGHT_PALETTE, lightTokens] : [ANSI_DARK_PALETTE, darkTokens]
  const colours = Object.entries(palette).map(([name, colour]) => {
    const token = named[name as Colour]
    // An unset property reads as empty, and so does one of blanks once trimmed; both fall through
    // to the palette.
    return [name, (token && style.getPropertyValue(token).trim()) || colour]
  })
  const theme: ITheme = Object.fromEntries(colours)
  // Taken from the finished theme, so it follows the page's background and not just the palette's.
  return { ...theme, cursorAccent: theme.background }
}

/**
 * The emulator divides rowHeight by the height of the font to get its line height, so a row of 20
 * on a font of 16 gives about 1.25.
 */
export interface TerminalType {
  fontFamily: string
  fontSize: number
  /** Of a row, in pixels. */
  rowHeight: number
}

export function terminalType(style: Tokens): TerminalType {
  const pixels = (name: string, otherwise: number) => {
    // The unit is dropped, not converted: "13.5px" gives 13.5, but "1rem" would give 1. A missing
    // value gives NaN, which fails the comparison as zero and negative numbers do, so the default
    // is used.
    const value = Number.parseFloat(style.getPropertyValue(name))
    return value > 0 && Number.isFinite(value) ? value : otherwise
  }
  return {
    fontFamily: style.getPropertyValue('--font-mono-family').trim() || 'monospace',
    fontSize: pixels('--type-code-size', 13),
    rowHeight: pixels('--type-code-line', 20),
  }
}
