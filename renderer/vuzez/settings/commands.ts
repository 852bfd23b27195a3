/** The Vuzez's look and places, by name. */
import { setVuzezStill, stillMotion } from '#renderer/foundation/page/look/stillMotion.ts'
import { floatingHost, floatingState, setFloatingState } from '#renderer/foundation/state/floating.ts'
import { hasActiveTurn, unlessWorking } from '#renderer/shell/actions/facts.ts'
import type { Action, CommandContext } from '#renderer/shell/actions/types.ts'
import { toggleVuzezFullView } from '#renderer/shell/stores/vuzezView.ts'
import { failed, recycleToastKey } from '#renderer/vuzez/crew/homeResult.ts'
import { recycleVuzezHome } from '#renderer/vuzez/crew/homes.ts'
import { isCustomVuzezColor, VUZEZ_CHARACTER_COLORS } from '#renderer/vuzez/look/colour.ts'
import { setVuzezColor, setVuzezName, vuzezSettingsBound } from './nameAndColour.ts'

export type VuzezSlash = { kind: 'desktop' | 'full' | 'still' | 'usage' } | { kind: 'name' | 'color'; text: string }

const presets = VUZEZ_CHARACTER_COLORS.map(({ id }) => id)

/**
 * Nothing at all means the desktop, and whatever isn't understood becomes usage instead of an
 * error. Words after full or still count as not understood, as does a name without text. A name
 * keeps its capitals, while a color is lowercased before it is compared, so "Color #FFAA00" is
 * checked as "#ffaa00", and only where custom colors are allowed.
 */
export function parseVuzezSlash(argument: string, allowsCustom: boolean): VuzezSlash {
  // Both groups may be empty and the s flag lets the text span lines, so the pattern matches any
  // string and the result is never null.
  const [, word = '', text = ''] = /^(\S*)\s*(.*)$/s.exec(argument.trim())!
  const kind = word.toLowerCase()
  if (kind === '') return { kind: 'desktop' }
  if ((kind === 'full' || kind === 'still') && !text) return { kind }
  if (kind === 'name' && text) return { kind, text }
  const color = text.toLowerCase()
  const isColor = presets.includes(color) || (allowsCustom && isCustomVuzezColor(color))
  return kind === 'color' && isColor ? { kind, text: color } : { kind: 'usage' }
}

/**
 * Asks the host for the opposite of what is pinned now. The state here follows the host's answer,
 * so without a host or after a failure it stays as it was.
 */
async function showOnDesktop() {
  const state = await floatingHost()
    ?.setShown(!floatingState().pinned)
    .catch(() => null)
  if (state) setFloatingState(state)
}

async function changeLook({ s }: CommandContext, argument = '') {
  // Asked once and used twice, so that the usage text offers #rrggbb exactly when the parser would
  // consider a custom color.
  const allowsCustom = vuzezSettingsBound()
  const asked = parseVuzezSlash(argument, allowsCustom)
  if (asked.kind === 'desktop') return showOnDesktop()
  if (asked.kind === 'full') return toggleVuzezFullView()
  if (asked.kind === 'still') return setVuzezStill(!stillMotion.getState().still)
  if (asked.kind === 'name' || asked.kind === 'color') {
    const result = await (asked.kind === 'name' ? setVuzezName : setVuzezColor)(asked.text)
    // These two outcomes are told to the person; any other passes without a toast.
    if (result?.kind === 'unconfirmed' || result?.kind === 'unchanged') s.toast(s.says('settings.not_saved'))
    return
  }
  const colors = (allowsCustom ? [...presets, '#rrggbb'] : presets).join(', ')
  s.toast(s.says('vuzez.usage', { colors }))
}

/**
 * A state that can't be read and a recycling that throws both end as failed, so the person gets a
 * toast in these cases too.
 */
async function recycle({ api, app, s }: CommandContext) {
  const state = await api.state().catch(() => null)
  const needs = state && { api, state, app, member: null, updateCrew: () => false }
  const result = needs ? await recycleVuzezHome(needs).catch(() => failed) : failed
  s.toast(s.says(recycleToastKey(result, 'actions.not_done'), { name: app.vuzez.name }))
}

export const vuzezCommands: readonly Action<'vuzez' | 'app'>[] = [
  {
    id: 'vuzez.desktop',
    on: ['vuzez', 'app'],
    label: 'floating.toggle',
    letter: 'D',
    group: 0,
    slash: ['vuzez'],
    hostSlash: true,
    // Without a floating host there is nothing to show on the desktop, and the command isn't
    // offered, its other slash words included.
    when: () => floatingHost() !== null,
    run: (context, _, argument) => changeLook(context, argument),
  },
  {
    id: 'vuzez.recycle',
    on: ['app'],
    label: 'vuzez.recycle_session',
    group: 0,
    slash: ['recycle'],
    when: (context) => unlessWorking(hasActiveTurn(context)),
    run: recycle,
  },
]
