/** How a slider is moved: by pointer, by keys, through a screen reader, and by the page. */
import { dispatchInputAndChange, isDisabledState } from '#renderer/kit/collection/forms.ts'
import { focusQuietly } from '#renderer/kit/core/focus/modality.ts'
import { isRtlElement } from '#renderer/kit/core/page/dom.ts'
import { connectedParts } from '#renderer/kit/core/parts/attach.ts'
import { createCommitReporter, createControlledSetter } from '#renderer/kit/core/state/change.ts'
import { deriveStateFromOptions, deriveStateFromState } from '#renderer/kit/core/state/derivations.ts'
import { sameValue } from '#renderer/kit/core/state/equality.ts'
import type { ChangeReason, PrimitiveContext } from '#renderer/kit/core/types.ts'
import { createDragArbiter } from '#renderer/kit/overlay/dragArbiter.ts'
import {
  isEditable,
  likeValue,
  normalize,
  type SliderOptions,
  type SliderState,
  type SliderValue,
  thumbBounds,
  valuesOf,
} from './sliderState.ts'
import { clamp, largeStepFrom, moveThumb, stepFrom } from './stepGrid.ts'

/**
 * One press of the pointer, from touching down to letting go. `begin` makes it, `move` works from
 * it and `end` clears it.
 */
interface Gesture {
  /** The value when it began. */
  from: SliderValue
  /** Several thumbs in one place: which one is meant shows with the first movement. */
  stack: readonly number[]
  thumb: number | null
  /** How far from the thumb's middle it was taken. */
  offset: number
  /**
   * Turns to 'drag' with the first move that changes the value, and is what the commit gives as
   * its reason.
   */
  reason: 'track-press' | 'drag'
  valueAt(point: { x: number; y: number }): number
}

const arrows: Record<string, 1 | -1> = { ArrowUp: 1, ArrowRight: 1, ArrowDown: -1, ArrowLeft: -1 }

/**
 * Builds the slider's handlers over one store. Keys, pointer and screen reader all end in
 * `moveTo`, which places one thumb and offers the result as a change; `commit` follows when the
 * gesture is over and compares with the value it began from. `setValue` offers too, but without a
 * commit.
 */
export function createSliderApi(ctx: PrimitiveContext<SliderOptions, SliderState>) {
  const { store, options } = ctx
  const set = createControlledSetter(ctx)
  const reportCommit = createCommitReporter(ctx)
  const arbiter = createDragArbiter(ctx.onDestroy)
  const thumbInput = (index: number) => ctx.element('thumb-input', String(index)) as HTMLInputElement | null
  const hiddenInput = () => ctx.element('input')
  let gesture: Gesture | null = null

  // The value ----------------------------------------------------------------------------------------------------------

  // An uncontrolled value keeps to a range that changes.
  deriveStateFromOptions(ctx, ['value'], (patch, state, { value }: SliderOptions) => {
    // Options that change together are judged together, as the patch is laid over the state. A
    // range with `min` above `max` is passed over, and the value stays as it was.
    const range = { ...state, ...patch }
    return value === undefined && range.min <= range.max ? { value: normalize(range.value, range) } : undefined
  })
  deriveStateFromState(ctx, ['thumbValues'], ({ value }) => ({ thumbValues: valuesOf(value) }))

  /** Accepted by a page that controls the value, and not yet given back. */
  let handed: SliderValue | undefined
  // New options are the page's answer, whether it took the value or not, so from here the store's
  // value counts again.
  ctx.onOptions(() => {
    handed = undefined
  })

  // Gives a change to the page, in the shape the value already has, a number or a list. False
  // means that nothing came of it: the value is the same or was refused. Where the page controls
  // the value, the store may still hold the old one after a true, hence `handed`.
  function offer(values: readonly number[], thumb: number | null, details: ChangeReason): boolean {
    const value = likeValue(values, store.get().value)
    if (sameValue(value, store.get().value) || !set('value', value, { ...details, thumb })) return false
    if (options().value !== undefined) handed = value
    if (thumb !== null) store.set({ last: thumb })
    return true
  }

  /** Moves one thumb, and tells the form unless the thumb's own input does. */
  function moveTo(thumb: number, wanted: number, details: ChangeReason, { tell = true } = {}): boolean {
    const state = store.get()
    const values = moveThumb(state, valuesOf(state.value), thumb, wanted, state.minStepsBetweenThumbs)
    const accepted = offer(values, thumb, details)
    if (accepted && tell) dispatchInputAndChange(hiddenInput(), ['input'])
    return accepted
  }

  function commit(from: SliderValue, thumb: number | null, details: ChangeReason, { tell = true } = {}) {
    // A page may not have given an accepted value back when the gesture ends. The store would then
    // still show the old one, and the commit would be lost or wrong.
    const value = handed ?? store.get().value
    if (sameValue(value, from)) return
    reportCommit('value', value, { ...details, thumb })
    if (tell) dispatchInputAndChange(hiddenInput(), ['change'])
  }

  function setValue(value: SliderValue, { reason = 'imperative', event }: Partial<ChangeReason> = {}): boolean {
    const state = store.get()
    if (!isEditable(state)) return false
    let values = valuesOf(normalize(value, state))
    // Thumbs are placed one after another, so that each keeps its distance from the others; the
    // page hears of one change for them together.
    for (const [index, each] of values.entries()) {
      values = moveThumb(state, values, index, each, state.minStepsBetweenThumbs)
    }
    return offer(values, null, { reason, event })
  }

  /** The thumbs' own inputs, through which a screen reader reads and changes the values. */
  function syncInputs() {
    const state = store.get()
    for (const { el, props } of connectedParts(ctx, 'thumb-input')) {
      const input = el as HTMLInputElement
      const { lower, upper } = thumbBounds(state, props.index)
      // In this order: a value outside the old bounds would be cut.
      const wanted = { min: lower, max: upper, value: valuesOf(state.value)[props.index] ?? state.min }
      for (const [name, value] of Object.entries(wanted)) {
        const key = name as keyof typeof wanted
        if (input[key] !== String(value)) input[key] = String(value)
      }
    }
  }

  ctx.onDestroy(
    store.subscribe((_live, _internal, changed) => {
      // Which thumb is active or was last says nothing about values or bounds, so such a change
      // alone doesn't touch the inputs.
      if (!changed.length || changed.some((key) => key !== 'active' && key !== 'last')) syncInputs()
      if (gesture && !isEditable(store.get())) arbiter.cancel()
    }),
  )

  // Keys ---------------------------------------------------------------------------------------------------------------

  let keys: { from: SliderValue; thumb: number; event: Event } | null = null

  function targetOf({ key, shiftKey }: KeyboardEvent, thumb: number, input: HTMLElement): number | undefined {
    const state = store.get()
    const value = valuesOf(state.value)[thumb] ?? state.min
    const { lower, upper } = thumbBounds(state, thumb)
    // Home and End lead to the thumb's own bounds, not those of the slider: a lower thumb stops at
    // its neighbour.
    if (key === 'Home') return lower
    if (key === 'End') return upper
    if (key === 'PageUp') return largeStepFrom(state, value, 1, state.largeStep)
    if (key === 'PageDown') return largeStepFrom(state, value, -1, state.largeStep)
    const arrow = arrows[key]
    if (!arrow) return undefined
    const alongText = key === 'ArrowLeft' || key === 'ArrowRight'
    // Left and right follow the text, up and down don't. In right-to-left text ArrowRight takes 50
    // to 49 on a horizontal slider.
    const turned = alongText && state.orientation === 'horizontal' && isRtlElement(input)
    const direction = turned ? (-arrow as 1 | -1) : arrow
    return shiftKey ? largeStepFrom(state, value, direction, state.largeStep) : stepFrom(state, value, direction)
  }

  function keydown(event: KeyboardEvent, thumb: number, input: HTMLElement) {
    const state = store.get()
    if (isDisabledState(state)) return
    const target = targetOf(event, thumb, input)
    if (target === undefined) return
    // Comes before the check for read-only, so that the browser doesn't move a read-only input by
    // itself. Keys without a target have already been left to it.
    event.preventDefault()
    if (!isEditable(state)) return
    // `from` stays that of the first key until `commitKeys` runs, so a held key that goes from 50
    // to 53 is one commit.
    keys = { from: keys?.from ?? state.value, thumb, event }
    moveTo(thumb, target, { reason: 'step-key', event })
  }

  function commitKeys(event?: Event) {
    if (!keys) return
    const { from, thumb, event: last } = keys
    // Cleared first, so a callback that leads back here finds nothing left to commit.
    keys = null
    commit(from, thumb, { reason: 'step-key', event: event ?? last })
  }

  // The pointer --------------------------------------------------------------------------------------------------------

  function choose(thumb: number) {
    if (!gesture) return
    gesture.thumb = thumb
    store.set({ active: thumb })
    const input = thumbInput(thumb)
    if (input) focusQuietly(input)
  }

  function press(event: PointerEvent, control: HTMLElement) {
    if (!isEditable(store.get()) || !arbiter.accepts(event)) return
    const valueAt = readerOf(ctx.element('track') ?? control, isRtlElement(control), store.get())
    const pressed = event.target instanceof Element ? event.target.closest('[data-slot="slider-thumb"]') : null
    const index = pressed && control.contains(pressed) ? Number(pressed.getAttribute('data-index')) : null
    event.preventDefault()
    begin(index, valueAt, event)
    arbiter.start(control, event, { onMove: ({ x, y, event: moved }) => move({ x, y }, moved), onEnd: end })
  }

  function begin(pressed: number | null, valueAt: Gesture['valueAt'], event: PointerEvent) {
    const { value } = store.get()
    const values = valuesOf(value)
    const wanted = valueAt({ x: event.clientX, y: event.clientY })
    const distances = values.map((each) => Math.abs(each - wanted))
    const nearest = pressed ?? distances.indexOf(Math.min(...distances))
    const place = values[nearest]!
    const stack = values.flatMap((each, at) => (each === place ? [at] : []))
    gesture = {
      ...{ from: value, stack, thumb: null, reason: 'track-press', valueAt },
      offset: pressed === null ? 0 : wanted - place,
    }
    // A press on the track beside a stack tells by its side which thumb is meant: below takes the
    // first, above the last. A press on the stack itself doesn't, and the choice waits for `move`.
    // With both thumbs at 50, a move to 60 takes the upper, which is free to rise.
    const isClear = stack.length === 1 || (pressed === null && wanted !== place)
    if (!isClear) {
      store.set({ active: stack[0]! })
      return
    }
    const thumb = wanted < place ? stack[0]! : stack.at(-1)!
    choose(thumb)
    // Taking hold of a thumb leaves its value alone; a press on the track brings the thumb there.
    if (pressed === null) moveTo(thumb, wanted, { reason: 'track-press', event })
  }

  function move(point: { x: number; y: number }, event: PointerEvent) {
    if (!gesture) return
    const wanted = gesture.valueAt(point) - gesture.offset
    if (gesture.thumb === null) {
      const place = valuesOf(store.get().value)[gesture.stack[0]!]!
      if (wanted === place) return
      choose(wanted < place ? gesture.stack[0]! : gesture.stack.at(-1)!)
    }
    if (moveTo(gesture.thumb!, wanted, { reason: 'drag', event })) gesture.reason = 'drag'
  }

  function end(event: PointerEvent) {
    if (!gesture) return
    const { from, thumb, reason } = gesture
    // Cleared before the commit, so the page's callback may disable the slider without the
    // subscriber above cancelling a finished drag.
    gesture = null
    store.set({ active: null })
    commit(from, thumb, { reason, event })
  }

  return {
    getValue: () => store.get().value,
    setValue,
    focus: (index = 0) => thumbInput(index)?.focus(),

    internal: {
      press,
      keydown,
      commitKeys,
      syncInputs,
      reset: () => void set('value', store.get().initial, { reason: 'reset', thumb: null }),
      setFormDisabled: (formDisabled: boolean) => store.set({ formDisabled }),

      /** A screen reader has moved the input itself, which tells the form by itself too. */
      adjust(thumb: number, input: HTMLInputElement, event: Event) {
        // Taken before the move, as its value is what the commit compares with.
        const state = store.get()
        const quiet = { tell: false }
        const details = { reason: 'accessibility-adjust', event }
        if (!state.readOnly && moveTo(thumb, input.valueAsNumber, details, quiet)) {
          commit(state.value, thumb, details, quiet)
        }
        // The browser has already changed the input, so after a refusal, or a value moved onto the
        // grid, it must be set back to what the store holds.
        syncInputs()
      },
    },
  }
}

/** The value under a point. The track is measured once: it doesn't move under a press. */
function readerOf(track: HTMLElement, rtl: boolean, { min, max, orientation }: SliderState): Gesture['valueAt'] {
  const box = track.getBoundingClientRect()
  return ({ x, y }) => {
    const along =
      orientation === 'vertical' ? (box.bottom - y) / box.height : (rtl ? box.right - x : x - box.left) / box.width
    // Beyond the ends the value stops at `min` or `max`. A track without a size would divide by
    // zero and is read as `min`. On a 0 to 100 slider of 200 px, 120 px gives 60.
    return min + (max - min) * (Number.isFinite(along) ? clamp(along, 0, 1) : 0)
  }
}
