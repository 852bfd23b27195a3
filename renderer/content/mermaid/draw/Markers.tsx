/*
 * Defines the SVG markers for the ends of edges and builds the references to them. Both sides put
 * an id together from prefix, marker name and end, so the names in the table must match what a
 * reference spells out, and the markers must be rendered with the prefix that the edges use.
 */
import type { ReactNode } from 'react'
import type { Marker } from '#renderer/content/mermaid/model.ts'
import styles from './drawing.module.css'

/**
 * The viewBox is a square of the given size, and refX is the point along it that is placed on the
 * end of the line.
 */
interface Head {
  name: string
  size: 10 | 12
  refX: number
  path: string
  isHollow?: boolean
  /** The same one serves both ends. */
  turns?: boolean
}

/**
 * These shapes are symmetrical, so start and end share a path and differ in refX alone: 1 or 11
 * for the diamond's tips, 2 or 10 for the other two.
 */
const diamond = 'M 1 6 L 6 2 L 11 6 L 6 10 z'
const circle = 'M 2 6 A 4 4 0 1 1 10 6 A 4 4 0 1 1 2 6 z'
const cross = 'M 2 2 L 10 10 M 10 2 L 2 10'

const heads: Head[] = [
  { name: 'arrow-end', size: 10, refX: 8.5, path: 'M 1 1.5 L 9 5 L 1 8.5 z', turns: true },
  { name: 'arrow-start', size: 10, refX: 1.5, path: 'M 9 1.5 L 1 5 L 9 8.5 z' },
  { name: 'inherit-end', size: 12, refX: 10, path: 'M 1 1.5 L 10.5 6 L 1 10.5 z', isHollow: true },
  { name: 'inherit-start', size: 12, refX: 2, path: 'M 11 1.5 L 1.5 6 L 11 10.5 z', isHollow: true },
  { name: 'comp-end', size: 12, refX: 11, path: diamond },
  { name: 'comp-start', size: 12, refX: 1, path: diamond },
  { name: 'agg-end', size: 12, refX: 11, path: diamond, isHollow: true },
  { name: 'agg-start', size: 12, refX: 1, path: diamond, isHollow: true },
  { name: 'circle-end', size: 12, refX: 10, path: circle, isHollow: true },
  { name: 'circle-start', size: 12, refX: 2, path: circle, isHollow: true },
  { name: 'cross-end', size: 12, refX: 10, path: cross, isHollow: true },
  { name: 'cross-start', size: 12, refX: 2, path: cross, isHollow: true },
]

/** What stands at the ends of edges. */
export const Markers = ({ prefix }: { prefix: string }): ReactNode => (
  <defs>
    {heads.map(({ name, size, refX, path, isHollow, turns }) => (
      <marker
        key={name}
        id={`${prefix}-${name}`}
        viewBox={`0 0 ${size} ${size}`}
        refX={refX}
        refY={size / 2}
        markerWidth={size === 10 ? 6.5 : 8}
        markerHeight={size === 10 ? 6.5 : 8}
        orient={turns ? 'auto-start-reverse' : 'auto'}
      >
        <path d={path} className={isHollow ? styles.markerHollow : styles.markerFilled} />
      </marker>
    ))}
  </defs>
)

/**
 * For the prefix "a", the marker "arrow" and "end" this gives url(#a-arrow-end).
 */
export const markerUrl = (prefix: string, marker: Marker, end: 'start' | 'end'): string | undefined =>
  marker === 'none' ? undefined : `url(#${prefix}-${marker}-${end})`
