/** The Vuzez itself, and making it one's own. */
import { chordBinding } from '#core/keys/chords.ts'
import { HOST_CAN, isCustomizePageAvailable } from '#renderer/foundation/page/host.ts'
import type { Action } from '#renderer/shell/actions/types.ts'
import { CallSlot, CustomizeSlot, FullViewSlot, SideViewSlot } from '#renderer/shell/slots.ts'
import { openCustomize, startNewVuzez } from '#renderer/shell/stores/customize.ts'
import { openVoiceLauncher } from '#renderer/shell/stores/voiceLauncher.ts'
import { openVuzezAbout, toggleVuzezFullView } from '#renderer/shell/stores/vuzezView.ts'

/**
 * Reachable from the Vuzez and from the app alike. vuzez.home doesn't use it, since the app has
 * its own entry for going home.
 */
const onVuzez = { on: ['vuzez', 'app'], group: 0 } as const
const inCustomize = { on: ['app'], group: 0, leadsAway: true, opens: CustomizeSlot } as const

export const vuzezActions: Action<'vuzez' | 'app'>[] = [
  {
    ...onVuzez,
    id: 'vuzez.voice',
    label: 'vuzez.voice.title',
    letter: 'V',
    leadsAway: true,
    opens: CallSlot,
    // Both must hold: a desktop host, and an api that has live voice settings.
    when: ({ api }) => HOST_CAN.desktop && 'liveVoiceSettings' in api,
    run: openVoiceLauncher,
  },
  {
    id: 'vuzez.home',
    on: ['vuzez'],
    label: 'your_vuzez.action.home',
    letter: 'O',
    group: 0,
    palette: false,
    // Does the same as app.home, but from the menu of the Vuzez and kept out of the palette, where
    // it would stand twice.
    run: ({ app }) => app.openHome(),
  },
  {
    ...onVuzez,
    id: 'vuzez.full',
    label: 'vuzez.full',
    letter: 'F',
    keys: chordBinding('Shift+Mod+H'),
    opens: FullViewSlot,
    run: toggleVuzezFullView,
  },
  {
    ...onVuzez,
    id: 'vuzez.about',
    label: 'your_vuzez.tab.about',
    title: 'vuzez.about',
    menuKeys: chordBinding('Enter'),
    opens: SideViewSlot,
    // The right side is set open, not toggled, so choosing this again while it shows doesn't close
    // it. That comes first, then the about view is chosen for it.
    run({ layout }) {
      layout.setRight(true)
      openVuzezAbout()
    },
  },
  { ...inCustomize, id: 'app.customize', label: 'customize.action.open', run: () => openCustomize() },
  {
    ...inCustomize,
    id: 'app.new_vuzez',
    label: 'customize.action.new_vuzez',
    // A function, so the page's availability is looked up when the action is considered and not
    // once at loading.
    when: () => isCustomizePageAvailable('ossels'),
    run: startNewVuzez,
  },
]
