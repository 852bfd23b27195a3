/** Colours of the person's own for the theme that shows now. The look makes all others from these three. */
import { type ReactNode, useState, useSyncExternalStore } from 'react'
import { CodeBlock } from '#renderer/content/elements/CodeBlock.tsx'
import {
  type CustomPalette,
  type ThemeMode,
  useAppearance,
  useThemePreference,
  writeAppearance,
} from '#renderer/foundation/kept/appearance.ts'
import { resolveThemeMode } from '#renderer/foundation/page/look/appearance.ts'
import {
  BASE_PALETTES,
  isCustomPalette,
  type PaletteField,
  type PaletteProblem,
  resolvePalette,
  tryPaletteColor,
  validatePalette,
} from '#renderer/foundation/page/look/palette.ts'
import { followLightScheme, prefersLightScheme } from '#renderer/foundation/page/media.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { CollapsibleSection } from '#renderer/kit/layout/disclosure/Sections.tsx'
import { RowsSection } from '#renderer/settings/window/RowsSection.tsx'
import { settingsKitStyles } from '#renderer/shell/pieces/settings/pageParts.tsx'
import styles from './appearance.module.css'
import { ThemeColourRow } from './ThemeColourRow.tsx'

/**
 * Python with a comment, keywords, types, a number and a string with fields, so that the preview
 * shows many of the syntax colours together.
 */
const sample = `# Preview syntax colors
def summarize(label: str, limit: int = 42) -> str:
  return f"{label}: {limit}"

summarize("Ridavuz")`

/** The colours as they are being chosen: those that were refused are still here, to be corrected. */
function useColours(mode: ThemeMode, stored: CustomPalette | undefined) {
  // Names the theme and the stored palette that the state was made from. It changes when the theme
  // turns or when another palette is stored, from here or elsewhere.
  const of = `${mode} ${JSON.stringify(stored)}`
  const begin = { of, colours: resolvePalette(mode, stored), error: null as PaletteProblem | null }
  const [state, setState] = useState(begin)
  // Set while drawing, so React draws again before anything shows; until then the result below
  // already uses `begin`. After a refusal nothing is stored and `of` stays the same, which is what
  // keeps the refused text and its error on the page.
  if (state.of !== of) setState(begin)

  const store = (palette: CustomPalette | undefined) => writeAppearance({ custom: { [mode]: palette } })
  return {
    ...(state.of === of ? state : begin),
    // Tries one field against the colours as they stand on the page, including others that were
    // refused. The tried colours are kept either way, but only an accepted palette is stored.
    commit(field: PaletteField, text: string) {
      const tried = tryPaletteColor(mode, state.colours, field, text)
      setState({ of, colours: tried.colours, error: tried.accepted ? null : tried.error })
      if (tried.accepted) store(tried.palette)
    },
    // Puts back all three colours at once and stores undefined, which means no palette of one's
    // own for this theme. The state is set here as well: if nothing was stored, `of` wouldn't
    // change and the refused text would stay.
    reset() {
      setState({ of, colours: BASE_PALETTES[mode], error: null })
      store(undefined)
    },
  }
}

export function ThemeColoursSection(): ReactNode {
  // The theme that shows follows from the preference and the system's scheme. Subscribing to the
  // latter turns the section to the other theme's colours when the system changes.
  const mode = resolveThemeMode(useThemePreference(), useSyncExternalStore(followLightScheme, prefersLightScheme))
  const stored = useAppearance().custom[mode]
  const { colours, error, commit, reset } = useColours(mode, stored)
  // Only the first warning is shown. It concerns the stored palette, not what was just refused,
  // and gives way to an error.
  const [warning] = validatePalette(mode, stored).warnings

  // Resetting a single row commits the base colour through the same trial as typed text, so it too
  // can be refused beside the other two; the section's reset has no trial.
  const row = (id: string, field: PaletteField) => (
    <ThemeColourRow
      id={id}
      value={colours[field]}
      usual={BASE_PALETTES[mode][field]}
      onCommit={(text) => commit(field, text)}
    />
  )
  // The section's reset also shows for an error alone: with nothing stored there may still be
  // refused text to drop.
  return (
    <RowsSection
      title={mode === 'dark' ? 'settings.section.dark_theme' : 'settings.section.light_theme'}
      rows={{
        theme_background: row('theme_background', 'background'),
        theme_foreground: row('theme_foreground', 'foreground'),
        theme_accent: row('theme_accent', 'accent'),
      }}
      action={
        (error || isCustomPalette(mode, stored)) && (
          <Button variant="ghost" data-reset="theme_colors" onClick={reset}>
            {translate('settings.reset')}
          </Button>
        )
      }
    >
      {error ? (
        <p role="alert" className={styles.error} data-theme-color-error={error.code}>
          {translate(error.messageKey, error.vars && { ratio: formatNumber(error.vars.ratio) })}
        </p>
      ) : (
        warning && (
          <p role="status" className={styles.warning} data-theme-color-warning={warning.code}>
            {translate(warning.messageKey)}
          </p>
        )
      )}
      <CollapsibleSection
        title={translate('settings.appearance.code_preview')}
        className={`${settingsKitStyles.fold} ${styles.preview}`}
        flush
      >
        <CodeBlock code={sample} lang="python" />
      </CollapsibleSection>
    </RowsSection>
  )
}
