/*
 * Describes the appearance page to the settings catalogue: which sections it has, which rows stand
 * in them, and the words that go with each row. The row ids are the same as those the row
 * components give themselves, such as `font_size` or `ocean_life`, so an id has to change in both
 * places at once. Some rows also carry conditions, as `needs` or as a `when` function. The page
 * component itself is not imported here but fetched by `load`.
 */
import { LOCALE_NAMES } from '#core/locales.ts'
import { spokenLocales } from '#renderer/foundation/texts/files.ts'
import { PaletteIcon } from '#renderer/kit/icons/icons.ts'
import { settingsPage } from '#renderer/settings/catalogue/settingsPage.ts'

/**
 * Shared by the three colour rows, so that a word such as palette leads to all of them, while each
 * adds its own words in front.
 */
const colour = 'theme color custom palette hex dark light code preview syntax'

export default settingsPage('appearance', {
  icon: PaletteIcon,
  // The import runs when `load` is called, so this description can be read without pulling in the
  // page and its rows. The named export is picked out of the module.
  load: async () => (await import('./AppearancePage.tsx')).AppearancePage,
  rows: {
    'settings.section.chat': {
      transcript_detail: {
        needs: ['thisComputer', 'engine'],
        setting: 'show_tool_details',
        terms: 'show_tool_details show_thinking verbose steps thinking',
      },
    },
    'settings.section.appearance': {
      theme: { line: null, terms: 'theme dark light system' },
      contrast: { terms: 'contrast strong high contrast borders accessibility' },
      font: { terms: 'font typeface geist system typography' },
      editor_word_wrap: { line: null, terms: 'editor word wrap long lines' },
      session_density: { line: null, terms: 'sidebar sessions density compact focused comfortable' },
      font_size: { terms: 'font size text size scale px 12 14 18' },
    },
    'settings.section.theme_colors': {
      theme_background: { terms: `background ${colour}` },
      theme_foreground: { terms: `foreground text ${colour}` },
      theme_accent: { terms: `accent link button ${colour}` },
    },
    'settings.section.chat_layout': {
      session_width: { advanced: true, terms: 'width session width narrow wide fill layout reading' },
    },
    'settings.section.accessibility': {
      screen_reader: {
        advanced: true,
        terms: 'screen reader accessibility a11y assistive voiceover xterm live region',
      },
      reduce_motion: { advanced: true, terms: 'motion animation reduce accessibility' },
    },
    'settings.section.interface': {
      language: {
        // A function, so the list is looked at when the row is asked for. With a single spoken
        // language there is nothing to choose. The terms take in all of `LOCALE_NAMES`, which is
        // how a search for Deutsch finds this row while the page is in English.
        when: () => spokenLocales.length > 1,
        advanced: true,
        terms: `language locale ${Object.values(LOCALE_NAMES).join(' ')}`,
      },
    },
    'settings.section.ocean_vuzez': {
      vuzez_on_screen: {
        needs: ['api:floatingVuzez'],
        advanced: true,
        parts: ['settings.row.vuzez_shortcut'],
        terms: 'floating window desktop pet on top shortcut hotkey ask anywhere',
      },
      vuzez_voice: {
        label: 'vuzez.voice.title',
        line: 'vuzez.voice.setting',
        needs: ['api:liveVoiceSettings'],
        advanced: true,
        parts: ['routines.form.model', 'connect.key_label'],
        terms: 'voice call talk speech microphone realtime api key',
      },
      ocean_life: { advanced: true, terms: 'ocean sea water life background animation creatures bubbles' },
      vuzez_visits: { advanced: true, terms: 'ocean sea water visits whale background animation' },
      ocean_soundscape: { advanced: true, terms: 'ocean sounds soundscape audio cues quiet mute' },
    },
  },
})
