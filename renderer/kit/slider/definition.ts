/** Picks a number from a range, or several that stay in order. */
import { isDisabledState } from '#renderer/kit/collection/forms.ts'
import { bindValueInput } from '#renderer/kit/collection/hiddenInputs.ts'
import { listen } from '#renderer/kit/core/page/dom.ts'
import { definePrimitive } from '#renderer/kit/core/parts/definition.ts'
import type { Attributes } from '#renderer/kit/core/types.ts'
import { readElementLocale } from '#renderer/kit/overlay/locale.ts'
import { type ChangeDetector, slotSelects } from '#renderer/kit/popup/slotSelects.ts'
import { createSliderApi } from './sliderController.ts'
import {
  initialSliderState,
  parseSliderValue,
  serialize,
  type SliderState,
  type SliderOptions,
  syncSlider,
  textOf,
  thumbBounds,
  valuesOf,
} from './sliderState.ts'
import { percentOf, roundPercent } from './stepGrid.ts'

const flag = (on: boolean) => (on ? '' : null)

/**
 * For the slider as a whole, `dragging` means that some thumb is held. A thumb passes its own
 * answer, so that only the held one is marked.
 */
const sliderAttrs = (state: SliderState, dragging = state.active !== null): Attributes => ({
  'data-orientation': state.orientation,
  'data-disabled': flag(isDisabledState(state)),
  'data-readonly': flag(state.readOnly),
  'data-required': flag(state.required),
  'data-dragging': flag(dragging),
})

const sliderView = (state: SliderState) => ({
  value: state.value,
  disabled: isDisabledState(state),
  readOnly: state.readOnly,
  required: state.required,
  dragging: state.active !== null,
  orientation: state.orientation,
})

/**
 * The given id goes to the first thumb alone, because ids must be unique; with the id "s" the
 * second gets "s-thumb-1". The output's `for` is built with this function too, so the two keep
 * matching.
 */
const inputIdOf = (state: SliderState, id: string, index: number) =>
  (index === 0 && state.thumbInputId) || `${id}-thumb-${index}`

const thumbValue = (state: SliderState, index: number) => valuesOf(state.value)[index]

type Style = Record<string, string | number | null>

/**
 * Entries that are null drop out, which lets a style be listed conditionally; a 0 stays.
 */
const styleText = (style: Style) =>
  Object.entries(style)
    .flatMap(([name, value]) => (value === null ? [] : [`${name}: ${value}`]))
    .join('; ')

/** In the middle of the place that its value has on the track. */
function thumbStyle(state: SliderState, index: number): string {
  const value = thumbValue(state, index)
  const at = `${value === undefined ? 0 : percentOf(value, state)}%`
  // The horizontal insets cancel each other out, so they span a box as wide as the track but
  // shifted, and the thumb is centred in it. At 25% they are -25% and 25%: the box runs from -25%
  // to 75% and its middle is at 25%. Being logical, they follow the writing direction. Vertically,
  // the thumb's bottom edge is put at the place and then moved down by half its height.
  const place: Style =
    state.orientation === 'vertical'
      ? { bottom: at, left: '50%', translate: '-50% 50%' }
      : {
          'inset-inline': `calc(${at} - 50%) calc(50% - ${at})`,
          'margin-inline': 'auto',
          'justify-self': 'center',
          top: '50%',
          translate: '0 -50%',
        }
  // Where thumbs overlap, the held one lies on top, then the one in `last`; the others get no
  // z-index.
  const above = state.active === index ? 2 : state.last === index ? 1 : null
  return styleText({ position: 'absolute', ...place, 'z-index': above, '--slider-thumb-position': at })
}

function indicatorStyle(state: SliderState): string {
  // One value fills from the start of the track, several from the first to the last, which relies
  // on their being in order: values that stand at 20% and 60% give a start of 20% and a size of
  // 40%.
  const values = valuesOf(state.value)
  const start = values.length > 1 ? percentOf(values[0]!, state) : 0
  const size = `${roundPercent(percentOf(values.at(-1)!, state) - start)}%`
  const place: Style =
    state.orientation === 'vertical'
      ? { bottom: `${start}%`, height: size, left: 0, right: 0 }
      : { 'inset-inline-start': `${start}%`, width: size, top: 0, bottom: 0 }
  return styleText({
    position: 'absolute',
    ...place,
    '--slider-indicator-start': `${start}%`,
    '--slider-indicator-size': size,
  })
}

/** Lies over the whole thumb, for those who don't see it. */
const INPUT_STYLE = styleText({
  position: 'absolute',
  inset: 0,
  width: '100%',
  height: '100%',
  margin: 0,
  padding: 0,
  border: 0,
  opacity: 0,
  overflow: 'hidden',
  'clip-path': 'inset(50%)',
  'white-space': 'nowrap',
  'pointer-events': 'none',
})

/**
 * Compares up to the longer length, so that an entry added or removed counts as moved: from [10,
 * 50] to [10, 50, 90] it reports 2.
 */
const entriesMoved: ChangeDetector = (before: readonly number[], after: readonly number[], report) => {
  for (let at = 0; at < Math.max(before.length, after.length); at++) if (before[at] !== after[at]) report(at)
}

/**
 * An input also has to hear of the thumbs beside it, because its min and max come from
 * `thumbBounds`. The -1 for the first thumb is harmless: `entriesMoved` counts from 0 and never
 * reports it.
 */
const neighbours = (index: number) => [index - 1, index, index + 1]

interface ThumbProps {
  index?: number
}

/**
 * The slots derive their attributes and views from the one state and leave changes to the api:
 * presses come in through the control, keys and native input events through `thumb-input`, and a
 * form's reset through the hidden input.
 */
export const slider = definePrimitive({
  name: 'slider',
  options: {
    value: parseSliderValue,
    defaultValue: parseSliderValue,
    onValueChange: 'callback',
    onValueCommit: 'callback',
    min: 'number',
    max: 'number',
    step: 'number',
    largeStep: 'number',
    minStepsBetweenThumbs: 'number',
    orientation: 'string',
    disabled: 'boolean',
    readOnly: 'boolean',
    required: 'boolean',
    name: 'string',
    form: 'string',
    format: 'value',
    locale: 'string',
    controller: 'value',
    thumbInputId: 'string',
  },
  state: (options: SliderOptions) => initialSliderState(options),
  sync: syncSlider,
  controlled: ['value'],
  commits: ['value'],
  api: createSliderApi,
  agent: { actions: ['setValue'] },
  slots: (slot) => ({
    root: slot({
      role: 'group',
      state: sliderView,
      // With several values the first thumb's input still carries `thumbInputId`, so the root
      // takes an id of its own, ending in "-group".
      attrs: (state, { id }) => ({
        id: state.thumbInputId && valuesOf(state.value).length > 1 ? `${id}-group` : null,
        ...sliderAttrs(state),
      }),
      bind: (el, { store }) => readElementLocale(el, (pageLocale) => store.set({ pageLocale })),
    }),
    control: slot({
      state: sliderView,
      // Without `touch-action: none` the browser could take a drag by touch for scrolling and
      // cancel the pointer midway.
      attrs: (state) => ({ style: 'touch-action: none', ...sliderAttrs(state) }),
      on: { pointerdown: (event, { el, api }) => api.internal.press(event, el) },
    }),
    track: slot({
      state: sliderView,
      // Thumbs and indicator are positioned absolutely, and their percentages count from this
      // element.
      attrs: (state) => ({ style: 'position: relative', ...sliderAttrs(state) }),
    }),
    indicator: slot({
      state: sliderView,
      attrs: (state) => ({ style: indicatorStyle(state), ...sliderAttrs(state) }),
    }),
    thumb: slot({
      // Its id is its index: without one, all thumbs would be one part.
      props: { id: 'string', index: 'number' },
      selects: slotSelects({
        value: [],
        thumbValues: { values: ({ props }) => [props.index], moved: entriesMoved },
        // This slot asks of `active` and `last` only whether they equal its own index. If it came
        // to read another thumb's value, its selection would have to grow, as it does for
        // `thumb-input`.
        active: ({ props }) => [props.index],
        last: ({ props }) => [props.index],
      }),
      // The list of all values is taken out, and the thumb gives its own as `thumbValue`, or the
      // minimum if it has none. `dragging` must come after the spread, to replace the answer for
      // the whole slider.
      state: (state, { props: { index = 0 } }: { props: ThumbProps }) => {
        const value = thumbValue(state, index) ?? state.min
        const { value: _, ...shared } = sliderView(state)
        return {
          ...shared,
          dragging: state.active === index,
          ...{ index, thumbValue: value, percent: percentOf(value, state) },
        }
      },
      attrs: (state, { props: { index = 0 } }) => ({
        'data-index': String(index),
        style: thumbStyle(state, index),
        ...sliderAttrs(state, state.active === index),
      }),
    }),
    'thumb-input': slot({
      props: { id: 'string', index: { kind: 'number', from: 'thumb.index', required: true } },
      role: 'slider',
      focus: 'native',
      keys: [
        ...['ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight'].flatMap((key) => [key, `shift+${key}`]),
        ...['PageUp', 'PageDown', 'Home', 'End'],
      ],
      selects: slotSelects({
        value: [],
        thumbValues: { values: ({ props }) => neighbours(props.index), moved: entriesMoved },
        active: [],
        last: [],
      }),
      // The input gets the bounds of its own thumb, not those of the slider, so the browser itself
      // keeps the value between them. An empty text becomes null rather than an empty
      // `aria-valuetext`. A range input has no native read-only state, hence the ARIA attribute.
      attrs(state, { id, props: { index = 0 } }) {
        const { lower, upper } = thumbBounds(state, index)
        const value = thumbValue(state, index)
        const disabled = isDisabledState(state)
        return {
          type: 'range',
          id: inputIdOf(state, id, index),
          min: String(lower),
          max: String(upper),
          step: String(state.step),
          value: String(value ?? state.min),
          'aria-valuetext': textOf(state, value) || null,
          'aria-orientation': state.orientation,
          disabled: flag(disabled),
          'aria-readonly': state.readOnly ? 'true' : null,
          'data-disabled': flag(disabled),
          'data-readonly': flag(state.readOnly),
          style: INPUT_STYLE,
        }
      },
      on: {
        keydown: (event, { el, props, api }) => api.internal.keydown(event, props.index ?? 0, el),
        // Committing waits for the key to come up, apart from the changes made while it repeats.
        // Focus can leave while a key is still down, and the keyup then goes elsewhere, so
        // `focusout` commits too.
        keyup: (event, { api }) => api.internal.commitKeys(event),
        focusout: (_, { api }) => api.internal.commitKeys(),
      },
      bind(el, { api, props }) {
        api.internal.syncInputs()
        // Catches changes made to the input itself, such as those by a screen reader, which
        // needn't send any key.
        return listen(el, 'input', (event) => api.internal.adjust(props.index ?? 0, el as HTMLInputElement, event))
      },
    }),
    value: slot({
      role: 'status',
      state: (state) => ({
        ...sliderView(state),
        text: valuesOf(state.value)
          .map((value) => textOf(state, value))
          .join(' – '),
      }),
      // An output is a polite live region by default. That is turned off here, since the focused
      // input already tells its value through `aria-valuetext`.
      attrs: (state, { id }) => ({
        for: valuesOf(state.value)
          .map((_, index) => inputIdOf(state, id, index))
          .join(' '),
        'aria-live': 'off',
        ...sliderAttrs(state),
      }),
    }),
    input: slot({
      attrs: (state) => ({
        type: 'hidden',
        name: state.name,
        value: serialize(state.value),
        form: state.form,
        disabled: flag(state.disabled),
      }),
      bind: (el, { api, store }) =>
        bindValueInput(el as HTMLInputElement, {
          // Reads the store at each call, so that it gives the current value and not the one at
          // binding.
          value: () => serialize(store.get().value),
          subscribe: (listener) => store.subscribe(listener),
          focus: api.focus,
          reset: api.internal.reset,
          disabled: api.internal.setFormDisabled,
        }),
    }),
  }),
})
