/** The still likeness of a Vuzez: its body in its two colours. */
import { useId } from 'react'
import { resolveVuzezColor } from './colour.ts'
import { buildVuzezMarkPose, mapPath, type PosedShape } from './markPose.ts'
import { shapePathToSvg } from './shapes.ts'

export interface VuzezMarkProps {
  /** In px. */
  size?: number
  /** A character or "#rrggbb". Without: the colour of the words around it. */
  color?: string | null | undefined
  /** From 0, at rest, to 1. */
  swim?: number
  /** Moves the eye. */
  gaze?: number
  /** Bends the tail while it swims, in degrees. */
  beat?: number
}

/** A hole that is half open is half as large. */
function holePath({ path, opacity }: PosedShape): string {
  const [start] = path
  const [x, y] = start?.[0] === 'M' ? [start[1], start[2]] : [0, 0]
  return shapePathToSvg(mapPath(path, (point) => [x + opacity * (point[0] - x), y + opacity * (point[1] - y)]))
}

export function VuzezMark({ size = 32, color, swim = 0, gaze = 0, beat = 0 }: VuzezMarkProps) {
  const gradient = useId()
  const { shapes, viewBox } = buildVuzezMarkPose(Math.min(1, Math.max(0, swim)), gaze, beat)
  const [x = 0, y = 0, width = 0, height = 0] = viewBox
  const colours = resolveVuzezColor(color)
  const stop = (at: 0 | 1) => (colours ? `light-dark(${colours.light[at]}, ${colours.dark[at]})` : 'currentColor')
  const holes = shapes.filter(({ role }) => role === 'hole').map(holePath)
  return (
    <svg width={size} height={size} viewBox={viewBox.join(' ')} aria-hidden="true" focusable="false">
      <linearGradient id={gradient} gradientUnits="userSpaceOnUse" x1={x} y1={y} x2={x + width} y2={y + height}>
        <stop offset={0} style={{ stopColor: stop(0) }} />
        <stop offset={1} style={{ stopColor: stop(1) }} />
      </linearGradient>
      {shapes.map(({ id, role, opacity, path }) =>
        role === 'hole' || opacity === 0 ? null : (
          <path
            key={id}
            opacity={opacity}
            fill={`url(#${gradient})`}
            fillRule="evenodd"
            d={[shapePathToSvg(path), ...(id === 'body' ? holes : [])].join(' ')}
          />
        ),
      )}
    </svg>
  )
}
