/** The rows whose choice the page shows at once. */
import type { ReactNode } from 'react'
import {
  APPEARANCE_DEFAULTS,
  effectiveScreenReader,
  FONT_SIZES,
  readAssistiveTech,
  SESSION_WIDTHS,
  useAppearance,
  useThemePreference,
  writeAppearance,
  writeThemePreference,
} from '#renderer/foundation/kept/appearance.ts'
import { setVuzezStill } from '#renderer/foundation/page/look/stillMotion.ts'
import { useVuzezStill } from '#renderer/foundation/page/look/useVuzezStill.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Switch } from '#renderer/kit/choice/Switch.tsx'
import { MonitorIcon, MoonIcon, SunIcon } from '#renderer/kit/icons/icons.ts'
import { Select } from '#renderer/kit/pickers/select/Select.tsx'
import { useSettingsWindow } from '#renderer/settings/window/context.ts'
import { settingsKitStyles as styles } from '#renderer/shell/pieces/settings/pageParts.tsx'
import { SelectSettingRow, SettingRow } from '#renderer/shell/pieces/settings/rows.tsx'
import { AppearanceOrigin } from './AppearanceOrigin.tsx'

/**
 * The theme is kept apart from the other looks: it has its own hook and writer, and it counts as
 * saved when it is anything but `system`, not by comparison with `APPEARANCE_DEFAULTS`.
 */
export function ThemeRow(): ReactNode {
  const theme = useThemePreference()
  return (
    <SelectSettingRow
      id="theme"
      label={translate('settings.row.theme')}
      origin={<AppearanceOrigin saved={theme !== 'system'} />}
      value={theme}
      onValueChange={writeThemePreference}
      options={[
        { value: 'system', label: translate('settings.theme.system'), icon: <MonitorIcon /> },
        { value: 'light', label: translate('settings.theme.light'), icon: <SunIcon /> },
        { value: 'dark', label: translate('settings.theme.dark'), icon: <MoonIcon /> },
      ]}
    />
  )
}

/**
 * Holds no state of its own. The choice goes out through `writeAppearance`, and the row shows it
 * when `useAppearance` gives the new value. The write names the one field that changes.
 */
export function ContrastRow(): ReactNode {
  const { contrast } = useAppearance()
  return (
    <SelectSettingRow
      id="contrast"
      label={translate('settings.row.contrast')}
      line={translate('settings.row.contrast.line')}
      origin={<AppearanceOrigin saved={contrast !== APPEARANCE_DEFAULTS.contrast} />}
      value={contrast}
      onValueChange={(contrast) => writeAppearance({ contrast })}
      options={[
        { value: 'default', label: translate('settings.appearance.contrast.default') },
        { value: 'strong', label: translate('settings.appearance.contrast.strong') },
      ]}
    />
  )
}

/**
 * The font goes through a plain `Select` in a `SettingRow`. The handler narrows the chosen text to
 * the two known fonts: `system` stays `system`, and anything else is written as `geist`.
 */
export function FontRow(): ReactNode {
  const { font } = useAppearance()
  const label = translate('settings.row.font')
  return (
    <SettingRow
      id="font"
      label={label}
      line={translate('settings.row.font.line')}
      origin={<AppearanceOrigin saved={font !== APPEARANCE_DEFAULTS.font} />}
      control={
        <Select
          className={styles.value}
          label={label}
          value={font}
          onValueChange={(chosen) => writeAppearance({ font: chosen === 'system' ? 'system' : 'geist' })}
          options={[
            { value: 'geist', label: translate('settings.appearance.font.geist') },
            { value: 'system', label: translate('settings.appearance.font.system') },
          ]}
        />
      }
    />
  )
}

/**
 * The origin mark compares the value with the default and not whether someone ever chose.
 * Switching the wrap away and back again therefore clears the mark.
 */
export function WordWrapRow(): ReactNode {
  const { editorWordWrap } = useAppearance()
  const label = translate('settings.row.editor_word_wrap')
  return (
    <SettingRow
      id="editor_word_wrap"
      label={label}
      origin={<AppearanceOrigin saved={editorWordWrap !== APPEARANCE_DEFAULTS.editorWordWrap} />}
      control={
        <Switch
          aria-label={label}
          checked={editorWordWrap}
          onCheckedChange={(editorWordWrap) => writeAppearance({ editorWordWrap })}
        />
      }
    />
  )
}

/**
 * Sizes are numbers where they are kept and texts in the `Select`, so they are turned into text
 * for the list and looked up again on the way back.
 */
export function FontSizeRow(): ReactNode {
  const { fontSize } = useAppearance()
  const label = translate('settings.row.font_size')
  // Drives both the origin mark and the Reset button. Reset writes the default size, after which
  // this is false and the button goes.
  const isSaved = fontSize !== APPEARANCE_DEFAULTS.fontSize
  const choose = (text: string) => {
    // Looking the text up, instead of parsing it, means that nothing outside `FONT_SIZES` can be
    // written. With 14 in that list, the text "14" finds the number 14; a text that matches no
    // size finds nothing and the kept size stays.
    const chosen = FONT_SIZES.find((size) => String(size) === text)
    if (chosen) writeAppearance({ fontSize: chosen })
  }
  return (
    <SettingRow
      id="font_size"
      label={label}
      line={translate('settings.row.font_size.line')}
      origin={<AppearanceOrigin saved={isSaved} />}
      control={
        <>
          {isSaved && (
            <Button
              variant="ghost"
              data-reset="font_size"
              onClick={() => writeAppearance({ fontSize: APPEARANCE_DEFAULTS.fontSize })}
            >
              {translate('settings.reset')}
            </Button>
          )}
          <Select
            className={styles.value}
            label={label}
            value={String(fontSize)}
            onValueChange={choose}
            options={FONT_SIZES.map((size) => ({
              value: String(size),
              label: translate('settings.appearance.font_size.px', { size }),
            }))}
          />
        </>
      }
    />
  )
}

/**
 * The options and their text keys both come from `SESSION_WIDTHS`, so a width added there also
 * needs a text under `settings.appearance.width`.
 */
export function WidthRow(): ReactNode {
  const { sessionWidth } = useAppearance()
  return (
    <SelectSettingRow
      id="session_width"
      label={translate('settings.row.session_width')}
      line={translate('settings.row.session_width.line')}
      origin={<AppearanceOrigin saved={sessionWidth !== APPEARANCE_DEFAULTS.sessionWidth} />}
      value={sessionWidth}
      onValueChange={(sessionWidth) => writeAppearance({ sessionWidth })}
      options={SESSION_WIDTHS.map((value) => ({ value, label: translate(`settings.appearance.width.${value}`) }))}
    />
  )
}

/**
 * Turns the three words of the row into what is kept. Null means that no answer was given, which
 * is different from false, a definite no. The row below does the reverse, and the two must agree.
 */
const answers = { auto: null, on: true, off: false } as const

/**
 * Counts as saved as soon as there is an answer, so `off` carries the mark just as `on` does, and
 * going back to `auto` writes null and removes it.
 */
export function ScreenReaderRow(): ReactNode {
  const { screenReader } = useAppearance()
  // Null has to be asked for first, since it is as falsy as false: without that check `auto` would
  // show as `off`.
  const value = screenReader === null ? 'auto' : screenReader ? 'on' : 'off'
  return (
    <SelectSettingRow
      id="screen_reader"
      label={translate('settings.row.screen_reader')}
      line={translate('settings.row.screen_reader.line')}
      origin={<AppearanceOrigin saved={screenReader !== null} />}
      value={value}
      onValueChange={(answer) => writeAppearance({ screenReader: answers[answer] })}
      options={(['auto', 'on', 'off'] as const).map((value) => ({
        value,
        label: translate(`settings.appearance.screen_reader.${value}`),
      }))}
    />
  )
}

/** With a screen reader nothing moves, whatever was chosen here. */
export function ReduceMotionRow(): ReactNode {
  // `assistiveTech` may be absent from the host. Only then is `readAssistiveTech` asked below; a
  // plain false from the host is taken as the answer.
  const { assistiveTech } = useSettingsWindow().host
  const { screenReader } = useAppearance()
  const isStill = useVuzezStill()
  // Puts the person's answer together with what was detected. With assistive technology reported,
  // the answer `off` gives false and leaves the switch free, while `on` gives true. True locks the
  // switch and changes the line beneath it to the reason. The checked state itself comes from
  // `useVuzezStill`, not from here.
  const isForced = effectiveScreenReader(screenReader, assistiveTech ?? readAssistiveTech())
  const label = translate('settings.row.reduce_motion')
  return (
    <SettingRow
      id="reduce_motion"
      label={label}
      line={translate(isForced ? 'settings.row.reduce_motion.screen_reader_note' : 'settings.row.reduce_motion.line')}
      control={<Switch aria-label={label} checked={isStill} disabled={isForced} onCheckedChange={setVuzezStill} />}
    />
  )
}
