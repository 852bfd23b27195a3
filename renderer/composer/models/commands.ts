/** Choosing a model, and how hard it thinks, by key or name. */
import { createSignal } from '#core/signal.ts'
import { MODEL_PICKER_SHORTCUTS } from '#renderer/foundation/engine/modelPicker.ts'
import { EFFORT_LEVELS, type EffortLevel } from '#renderer/foundation/models/records.ts'
import { isOnPage } from '#renderer/shell/actions/facts.ts'
import { runActionHandlers } from '#renderer/shell/actions/handlers.ts'
import { sayNotDone } from '#renderer/shell/actions/runs/outcomes.ts'
import type { Action } from '#renderer/shell/actions/types.ts'

export const chooseModel: Action<'app'> = {
  id: 'app.choose_model',
  on: ['app'],
  group: 1,
  label: 'actions.choose_model',
  keys: MODEL_PICKER_SHORTCUTS.open,
  slash: ['model', 'models'],
  when: () => isOnPage('[data-model-chip]'),
  run: () => runActionHandlers('app.choose_model'),
}

/** Somebody has named a level, as with "/effort high". */
export const levelWished = createSignal<[level: EffortLevel]>()

/** Other words that people have for the levels. */
const effortWords = new Map<string, EffortLevel>([
  ...EFFORT_LEVELS.map((level): [string, EffortLevel] => [level, level]),
  ['disabled', 'off'],
  ['none', 'off'],
  ['false', 'off'],
  ['minimum', 'low'],
  ['light', 'low'],
  ['mid', 'medium'],
  ['automatic', 'auto'],
  ['ultracode', 'ultra'],
  ['maximum', 'max'],
])

export const thinking: Action<'app'> = {
  id: 'app.thinking',
  on: ['app'],
  group: 1,
  label: 'actions.change_thinking',
  keys: MODEL_PICKER_SHORTCUTS.cycle,
  slash: ['effort'],
  when: () => isOnPage('[data-model-effort], [data-agent-thought-level]'),
  run(context, _, argument = '') {
    const word = argument.trim().toLowerCase()
    const level = effortWords.get(word)
    if (!word) return runActionHandlers('app.thinking')
    if (level) return levelWished.tell(level)
    sayNotDone(context)
    // There one sees which levels there are.
    return document.querySelector<HTMLElement>('[data-model-effort]')?.click()
  },
}
