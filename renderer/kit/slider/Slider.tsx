/*
 * Draws a slider in React around one handle, made from the `slider` primitive, that the root, the
 * thumbs and their inputs share. Slider merges its options with those of an enclosing field,
 * creates the handle and draws the root, with the hidden form input after the children. A thumb
 * looks that handle up, so it has to be rendered inside a Slider, and puts a range input inside
 * its own div. LabelledSlider puts these parts together for the plain case of one number.
 */
import type { ReactNode } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { renderFieldControl, useFieldControl } from '#renderer/kit/collection/fieldControl.ts'
import { publishControllerHandle } from '#renderer/kit/core/react/controllers.ts'
import { createParts, type PartElementProps } from '#renderer/kit/core/react/createParts.ts'
import { type ElementProps, renderElement } from '#renderer/kit/core/react/elementProps.ts'
import { type PrimitiveHandle, useOptionalRootHandle } from '#renderer/kit/core/react/handle.ts'
import { renderPart } from '#renderer/kit/core/react/renderPart.ts'
import { usePrimitive } from '#renderer/kit/core/react/usePrimitive.ts'
import type { Loose } from '#renderer/kit/core/types.ts'
import { splitRootProps } from '#renderer/kit/pickers/rootProps.ts'
import { slider } from './definition.ts'
import styles from './slider.module.css'
import { type SliderOptions, valuesOf } from './sliderState.ts'

export type SliderProps = PartElementProps<'div', SliderOptions>

const HiddenInput = ({ handle }: { handle: PrimitiveHandle }) => renderPart(handle, 'input', {}, {}, 'input')

/** Within a field the label names the thumb; of several thumbs it names the whole. */
export function Slider(props: SliderProps): ReactNode {
  const field = useFieldControl()
  const [options, { render, children, ...element }] = splitRootProps(slider, props as SliderOptions)
  // The slider's own name and input id win over those of the field, but `disabled` on either side
  // is enough to disable it.
  const handle = usePrimitive(slider, {
    ...options,
    name: options.name ?? field?.name,
    disabled: options.disabled || field?.disabled,
    thumbInputId: options.thumbInputId ?? field?.props({}).id,
  })
  publishControllerHandle(options.controller, handle)
  // The field is bound to the root only for several values; for a single one ThumbInput binds it
  // to the input instead. The two conditions have to stay opposites, or the field would be bound
  // twice or not at all.
  const draw = renderFieldControl(isMultiple(options) ? field : null, 'div', render)
  // Children may be a function of the state, so the input goes in when they are drawn.
  const withInput = (given: ElementProps, state: Loose) => {
    const inside = (
      <>
        {given.children}
        <HiddenInput handle={handle} />
      </>
    )
    return renderElement('div', { ...given, children: inside }, draw, state)
  }
  // `withInput` takes the place of the caller's `render`, which isn't lost: it went into `draw`
  // above and is applied when the root is drawn.
  return renderPart(handle, 'root', {}, { ...element, children, render: withInput }, 'div')
}

/**
 * A slider with neither value nor default counts as having one thumb, since 0 stands in; a default
 * of [20, 80] makes it several.
 */
const isMultiple = ({ value, defaultValue }: SliderOptions) => valuesOf(value ?? defaultValue ?? 0).length > 1

export const {
  Control: SliderControl,
  Track: SliderTrack,
  Indicator: SliderIndicator,
  Value: SliderValue,
} = createParts(slider, { control: 'div', track: 'div', indicator: 'div', value: 'output' })

export type SliderThumbProps = PartElementProps<'div', { index?: number }>

/**
 * The three ARIA names are taken out of the props so that they end up on the input, which has the
 * slider role and the focus, and not on the div around it. A single thumb can leave `index` out;
 * several need one each.
 */
export function SliderThumb({
  index = 0,
  children,
  'aria-label': label,
  'aria-labelledby': labelledBy,
  'aria-describedby': describedBy,
  ...props
}: SliderThumbProps): ReactNode {
  const handle = useOptionalRootHandle(slider)
  if (!handle) throw new Error('SliderThumb must be used inside <Slider>.')
  const names = { 'aria-label': label, 'aria-labelledby': labelledBy, 'aria-describedby': describedBy }
  return (
    <ThumbPart {...props} handle={handle} index={index}>
      {children as ReactNode}
      <ThumbInput handle={handle} index={index} names={names} />
    </ThumbPart>
  )
}

function ThumbPart({ handle, index, ...props }: ElementProps & { handle: PrimitiveHandle }): ReactNode {
  return renderPart(handle, 'thumb', { id: String(index), index }, props, 'div')
}

/** React must not hold the value of this input: a screen reader writes it too. */
const uncontrolled = (draw: ReturnType<typeof renderFieldControl>) => (props: ElementProps, state: Loose) => {
  const { value, ...rest } = props
  return renderElement('input', { ...rest, defaultValue: value }, draw, state)
}

function ThumbInput({ handle, index, names }: { handle: PrimitiveHandle; index: number; names: ElementProps }) {
  const binding = useFieldControl()
  // Counts the values in the current state, where Slider counts them in its options.
  const field = valuesOf(handle.state.value).length > 1 ? null : binding
  const render = uncontrolled(renderFieldControl(field, 'input'))
  return renderPart(handle, 'thumb-input', { id: String(index), index }, { ...names, render }, 'input')
}

/**
 * These are left out of SliderProps because the interface below declares them anew for a single
 * number, with `onValueCommitted` in place of `onValueCommit`.
 */
type OwnProps = 'value' | 'defaultValue' | 'onValueChange' | 'onValueCommit' | 'className'

export interface LabelledSliderProps extends Omit<SliderProps, OwnProps> {
  label: string
  value?: number
  defaultValue?: number
  onValueChange?(value: number): void
  /** When the thumb is let go. */
  onValueCommitted?(value: number): void
  className?: string
}

/**
 * The casts to number rest on `value` and `defaultValue` being narrowed to one number and on the
 * single thumb, whose index is 0. A callback that is absent stays absent instead of being wrapped.
 */
export const LabelledSlider = ({
  label,
  onValueChange,
  onValueCommitted,
  className,
  ...props
}: LabelledSliderProps): ReactNode => (
  <Slider
    {...props}
    className={joinClasses(styles.slider, className)}
    onValueChange={onValueChange && ((value) => onValueChange(value as number))}
    onValueCommit={onValueCommitted && ((value) => onValueCommitted(value as number))}
  >
    <SliderControl className={styles.control}>
      <SliderTrack className={styles.track}>
        <SliderIndicator className={styles.indicator} />
        <SliderThumb className={styles.thumb} aria-label={label} />
      </SliderTrack>
    </SliderControl>
  </Slider>
)
