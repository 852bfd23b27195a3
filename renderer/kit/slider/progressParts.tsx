/*
 * Turns the two primitives into React parts, with the same tags for both. The meter's value is
 * wrapped so that it shows the formatted text by itself.
 */
import type { ReactNode } from 'react'
import { createParts, type PartElementProps } from '#renderer/kit/core/react/createParts.ts'
import { meter, progress } from './progress.ts'

const tags = { root: 'div', track: 'div', indicator: 'div', label: 'span', value: 'span' } as const

const meterParts = createParts(meter, tags)

export const MeterRoot = meterParts.Root
export const MeterTrack = meterParts.Track
export const MeterIndicator = meterParts.Indicator
export const MeterLabel = meterParts.Label

const text = (state: { text: string }) => state.text

/**
 * The default is a function of the part's state, whose `text` the value slot supplies. It stands
 * in only for undefined children; null is passed on.
 */
export const MeterValue = ({ children = text, ...props }: PartElementProps<'span'>): ReactNode => (
  <meterParts.Value {...props}>{children}</meterParts.Value>
)

export const {
  Root: ProgressRoot,
  Track: ProgressTrack,
  Indicator: ProgressIndicator,
  Label: ProgressLabel,
  Value: ProgressValue,
} = createParts(progress, tags)
